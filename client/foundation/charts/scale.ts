/** The distance between the top of a chart and its plot, in pixels. The highest value on the axis needs this space. */
export const plotTop = 6
/** The height of a chart without its plot, in pixels: the space above and below the plot. */
export const plotMargins = 10

/** Shortens an amount for an axis: 2k, 1.5L (lakh: 100,000), 2.5Cr (crore: 10 million). */
export function shortAmount(value: number): string {
  if (value < 0) return `-${shortAmount(-value)}`
  const formatDividedBy = (divisor: number) => (value / divisor).toFixed(value % divisor === 0 ? 0 : 1)
  if (value >= 10_000_000) return `${formatDividedBy(10_000_000)}Cr`
  if (value >= 100_000) return `${formatDividedBy(100_000)}L`
  if (value >= 1000) return `${Math.round(value / 1000)}k`
  return `${Math.round(value)}`
}

/** Returns the round number at which an axis ends so that it includes `largest`. */
export function axisMaximum(largest: number): number {
  if (largest <= 0) return 1
  const magnitude = 10 ** Math.floor(Math.log10(largest))
  return [1, 2, 2.5, 5, 10].find((factor) => factor >= largest / magnitude)! * magnitude
}

interface Point {
  x: number
  y: number
}

/** Joins points with smooth curves that never rise above the higher of two neighbouring points. */
export function smoothCurvePath(points: Point[]): string {
  return points
    .map(({ x, y }, i) => {
      const previousPoint = points[i - 1]
      if (!previousPoint) return `M${x},${y}`
      const middleX = (previousPoint.x + x) / 2
      return `C${middleX},${previousPoint.y} ${middleX},${y} ${x},${y}`
    })
    .join(' ')
}

/**
 * Returns the indexes of the labels to show: all up to 12, every second up to 24, otherwise about six. The last one is always
 * shown.
 */
export function visibleLabelIndexes(count: number): number[] {
  const step = count <= 12 ? 1 : count <= 24 ? 2 : Math.ceil(count / 6)
  return Array.from({ length: count }, (_, i) => i).filter((i) => i % step === 0 || i === count - 1)
}
