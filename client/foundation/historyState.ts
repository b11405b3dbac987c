import { type Dispatch, type SetStateAction, useEffect, useState } from 'react'
import { useLocation } from 'react-router'
import { shopKey } from './connection/queries.ts'
import { useSession } from './connection/session.ts'

/** The saved values, by the history entry of their page. */
export const historyStates = new Map<string, unknown>()

/** A `useState` for the filters of a list. If the user opens a row and goes back, the list has the same filters. */
export function useHistoryState<Value>(
  name: string,
  first: Value | (() => Value),
): [Value, Dispatch<SetStateAction<Value>>] {
  const user = useSession(({ me }) => me?.user.id)
  const { key, pathname } = useLocation()
  // Include the path, because two pages can have the same `key`.
  const place = [user, useSession(shopKey), key, pathname, name].join(' ')
  const state = useState<Value>(historyStates.has(place) ? (historyStates.get(place) as Value) : first)
  const [value] = state
  useEffect(() => void historyStates.set(place, value), [place, value])
  return state
}
