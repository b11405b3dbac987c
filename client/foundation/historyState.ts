import { type Dispatch, type SetStateAction, useEffect, useState } from 'react'
import { useLocation } from 'react-router'
import { shopKey } from './connection/queries.ts'
import { useSession } from './connection/session.ts'

/** The saved values, by the history entry of their page. */
export const historyStates = new Map<string, unknown>()

/** A `useState` for the filters of a list. If the user opens a row and goes back, the list has the same filters. */
export function useHistoryState<Value>(
  name: string,
  initialValue: Value | (() => Value),
): [Value, Dispatch<SetStateAction<Value>>] {
  const userId = useSession(({ me }) => me?.user.id)
  const { key, pathname } = useLocation()
  // Include the path, because two pages can have the same `key`.
  const stateKey = [userId, useSession(shopKey), key, pathname, name].join(' ')
  const state = useState<Value>(
    historyStates.has(stateKey) ? (historyStates.get(stateKey) as Value) : initialValue,
  )
  const [value] = state
  useEffect(() => void historyStates.set(stateKey, value), [stateKey, value])
  return state
}
