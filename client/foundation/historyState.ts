import { type Dispatch, type SetStateAction, useEffect, useState } from 'react'
import { useLocation } from 'react-router'
import { shopKey } from './connection/queries.ts'
import { useSession } from './connection/session.ts'

/** By the entry of the browser's history. */
export const historyStates = new Map<string, unknown>()

/**
 * A `useState` for what narrows a list: whoever opens a row and goes back finds the rows as he left them, and the one that he
 * had opened among them.
 */
export function useHistoryState<Value>(
  name: string,
  first: Value | (() => Value),
): [Value, Dispatch<SetStateAction<Value>>] {
  const user = useSession(({ me }) => me?.user.id)
  const { key, pathname } = useLocation()
  // An entry that no link of the app has made has the same key as any other such.
  const place = [user, useSession(shopKey), key, pathname, name].join(' ')
  const state = useState<Value>(historyStates.has(place) ? (historyStates.get(place) as Value) : first)
  const [value] = state
  useEffect(() => void historyStates.set(place, value), [place, value])
  return state
}
