interface Tone {
  hertz: number
  from: number
  seconds: number
}

const sounds: Record<'ok' | 'error', Tone[]> = {
  ok: [{ hertz: 1760, from: 0, seconds: 0.09 }],
  error: [
    { hertz: 330, from: 0, seconds: 0.12 },
    { hertz: 330, from: 0.16, seconds: 0.12 },
  ],
}

let audioContext: AudioContext | undefined
let closeTimer: ReturnType<typeof setTimeout>

/** Plays a sound that tells whether a code was accepted, for users who look at the goods and not at the screen. */
export function beep(kind: 'ok' | 'error' = 'ok') {
  try {
    // Keep the audio device open for five seconds, because opening it takes a slow PC longer than a scan.
    audioContext ??= new AudioContext()
    clearTimeout(closeTimer)
    closeTimer = setTimeout(closeAudio, 5000)
    // Switch the sound on again: browsers mute a page that was never tapped, and every page during a phone call.
    void audioContext.resume().catch(() => {})
    const volume = audioContext.createGain()
    volume.gain.value = 0.08
    volume.connect(audioContext.destination)
    for (const { hertz, from, seconds } of sounds[kind]) {
      const tone = audioContext.createOscillator()
      tone.type = 'square'
      tone.frequency.value = hertz
      tone.connect(volume)
      tone.start(audioContext.currentTime + from)
      tone.stop(audioContext.currentTime + from + seconds)
    }
  } catch {
    // Ignore errors: selling must work without sound.
  }
}

function closeAudio() {
  void audioContext?.close().catch(() => {})
  audioContext = undefined
}
