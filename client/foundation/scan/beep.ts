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

let device: AudioContext | undefined
let closing: ReturnType<typeof setTimeout>

/** Plays a sound that tells whether a code was accepted, for users who look at the goods and not at the screen. */
export function beep(kind: 'ok' | 'error' = 'ok') {
  try {
    // Keep the audio device open for five seconds, because opening it takes a slow PC longer than a scan.
    device ??= new AudioContext()
    clearTimeout(closing)
    closing = setTimeout(close, 5000)
    // Switch the sound on again: browsers mute a page that was never tapped, and every page during a phone call.
    void device.resume().catch(() => {})
    const volume = device.createGain()
    volume.gain.value = 0.08
    volume.connect(device.destination)
    for (const { hertz, from, seconds } of sounds[kind]) {
      const tone = device.createOscillator()
      tone.type = 'square'
      tone.frequency.value = hertz
      tone.connect(volume)
      tone.start(device.currentTime + from)
      tone.stop(device.currentTime + from + seconds)
    }
  } catch {
    // Ignore errors: selling must work without sound.
  }
}

function close() {
  void device?.close().catch(() => {})
  device = undefined
}
