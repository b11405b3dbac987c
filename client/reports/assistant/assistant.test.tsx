import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { openScreen, tap, typeText } from '../../testing/screen.tsx'
import { mockServer, refusal } from '../../testing/server.ts'
import { AssistantPage } from './AssistantPage.tsx'

const on = { configured: true, used_today: 0, limit: 50 }
const field = () => screen.getByLabelText('Ask about your shop…')

test('a question is sent with the last eight messages, and an empty answer is reported to the user', async () => {
  let used_today = 0
  const requests = mockServer({
    'GET /ai/status': () => ({ ...on, used_today }),
    'POST /ai/chat': () => {
      used_today++
      return { answer: '', tools: ['stock'] }
    },
  })
  await openScreen(<AssistantPage />)
  for (const round of [1, 2, 3, 4, 5, 6]) {
    typeText(field(), ` question ${round} `)
    await tap(screen.getByRole('button', { name: 'Ask' }))
  }
  const { question, history } = requests.findLast(({ method }) => method === 'POST')!.body
  expect([question, history.length, history[0]]).toEqual([
    'question 6',
    8,
    { role: 'user', content: 'question 2' },
  ])
  expect(screen.getAllByText('No answer came back. Try again.')).toHaveLength(6)
  expect(screen.queryByText('Who owes the most?')).toBeNull()
  screen.getByText('6 of 50 used today')
})

test('a failed question is put back into the field, and the suggestions are shown again', async () => {
  mockServer({ 'GET /ai/status': on, 'POST /ai/chat': refusal(429, 'assistant_limit') })
  await openScreen(<AssistantPage />)
  await tap(screen.getByText('Who owes the most?'))
  await screen.findByText('English assistant_limit')
  expect(field()).toHaveProperty('value', 'Who owes the most?')
  screen.getByRole('button', { name: 'Who owes the most?' })
})

test('without an AI service, the assistant says that it is off and disables its controls', async () => {
  mockServer({ 'GET /ai/status': { ...on, configured: false } })
  await openScreen(<AssistantPage />)
  await screen.findByText(/^The assistant is not switched on for this server yet/)
  const suggestion = screen.getByRole('button', { name: 'Who owes the most?' })
  const ask = screen.getByRole('button', { name: 'Ask' })
  expect([field(), suggestion, ask].map((control) => control.hasAttribute('disabled'))).toEqual([
    true,
    true,
    true,
  ])
})
