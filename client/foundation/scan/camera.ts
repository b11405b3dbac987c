import { decodeBarcodes } from './decode.ts'

const frameIntervalMs = 330

export const cameraAvailable = () => window.isSecureContext && Boolean(navigator.mediaDevices?.getUserMedia)

/**
 * Shows the rear camera in a video element until an IMEI other than `excludedImei` is read. Throws if the camera doesn't open. The
 * returned function stops the scan and switches the camera off.
 */
export async function scanWithCamera(
  video: HTMLVideoElement,
  onImei: (imei: string) => void,
  excludedImei?: string,
): Promise<() => void> {
  const stream = await navigator.mediaDevices.getUserMedia({
    video: { facingMode: 'environment', width: { ideal: 1920 }, height: { ideal: 1080 } },
    audio: false,
  })
  let isStopped = false
  let nextFrameTimer: ReturnType<typeof setTimeout> | undefined
  const stop = () => {
    isStopped = true
    clearTimeout(nextFrameTimer)
    for (const track of stream.getTracks()) track.stop()
  }

  const scanFrame = async () => {
    // Ignore a frame that can't be read, and try the next one.
    const imei = await readFrame(video, excludedImei).catch(() => undefined)
    if (isStopped) return
    if (imei) {
      stop()
      onImei(imei)
    } else {
      nextFrameTimer = setTimeout(scanFrame, frameIntervalMs)
    }
  }

  try {
    video.srcObject = stream
    await video.play()
  } catch (error) {
    stop()
    throw error
  }
  scanFrame()
  return stop
}

async function readFrame(video: HTMLVideoElement, excludedImei?: string): Promise<string | undefined> {
  if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return
  const frame = await createImageBitmap(video)
  try {
    const imeis = await decodeBarcodes(frame, { searchWholePicture: false })
    return imeis.find((imei) => imei !== excludedImei)
  } finally {
    frame.close()
  }
}
