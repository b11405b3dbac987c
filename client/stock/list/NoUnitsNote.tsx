import { EmptyNote, LoadState } from '../../foundation/kit/index.ts'
import type { TextKey } from '../../texts/index.ts'

interface Props {
  text?: TextKey
  /**
   * The empty answer is being read again. Somebody may just have entered the first unit, so don't say yet that there is none.
   */
  isFetching: boolean
}

/** Shown if the shop has no unit in stock. */
export const NoUnitsNote = ({ text = 'counter.noStock', isFetching }: Props) =>
  isFetching ? <LoadState /> : <EmptyNote text={text} />
