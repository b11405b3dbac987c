interface Tone {
  hertz: number
  startSeconds: number
  seconds: number
}

const sounds: Record<'ok' | 'error', Tone[]> = {
  ok: [{ hertz: 1760, startSeconds: 0, seconds: 0.09 }],
  error: [
    { hertz: 330, startSeconds: 0, seconds: 0.12 },
    { hertz: 330, startSeconds: 0.16, seconds: 0.12 },
  ],
}

/** How long to keep the audio device open, in milliseconds. Both sounds are shorter. */
const audioMs = 600

/** Plays a sound that tells whether a code was accepted, for users who look at the goods and not at the screen. */
export function beep(kind: 'ok' | 'error' = 'ok') {
  try {
    const audioContext = new AudioContext()
    setTimeout(() => void audioContext.close().catch(() => {}), audioMs)
    // Switch the sound on: browsers mute a page that was never tapped.
    void audioContext.resume().catch(() => {})
    const volume = audioContext.createGain()
    volume.gain.value = 0.08
    volume.connect(audioContext.destination)
    for (const { hertz, startSeconds, seconds } of sounds[kind]) {
      const tone = audioContext.createOscillator()
      tone.type = 'square'
      tone.frequency.value = hertz
      tone.connect(volume)
      tone.start(audioContext.currentTime + startSeconds)
      tone.stop(audioContext.currentTime + startSeconds + seconds)
    }
  } catch {
    // Ignore errors: selling must work without sound.
  }
}
