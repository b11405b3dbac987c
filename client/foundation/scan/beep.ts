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

/** Says whether a code was taken, to someone who looks at the goods and not at the screen. */
export function beep(kind: 'ok' | 'error' = 'ok') {
  try {
    const device = new AudioContext()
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
    setTimeout(() => void device.close().catch(() => {}), 600)
  } catch {
    // A till without sound still sells.
  }
}
