import { useMutation } from '@tanstack/react-query'
import { Bot, Send, Sparkles } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { LookUpName } from '../../../contract/reports/assistant.ts'
import { useAiStatusQuery } from '../../foundation/connection/reads.ts'
import { ApiError, apiPost } from '../../foundation/connection/requests.ts'
import {
  Alert,
  BottomBar,
  Button,
  ChipButton,
  ErrorNote,
  LoadState,
  PageHeader,
  Text,
  tints,
} from '../../foundation/kit/index.ts'
import { fillIn, useLanguage } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

interface AssistantMessage {
  role: 'user' | 'assistant'
  content: string
  /** The lookups that the server made to find this answer. */
  tools?: LookUpName[]
}

const suggestions = ['ai.q1', 'ai.q2', 'ai.q3', 'ai.q4', 'ai.q5'] as const

/** Answers questions about the shop in plain language. The conversation is gone when the user leaves the page. */
export function AssistantPage() {
  const { pick, cls, ur } = useUiLanguage()
  const { data: status, error, refetch } = useAiStatusQuery()
  const [typedQuestion, setTypedQuestion] = useState('')
  const { messages, ask, isWaiting, failure } = useConversation(setTypedQuestion, refetch)
  const listEnd = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (messages.length || isWaiting) listEnd.current?.scrollIntoView({ behavior: 'smooth', block: 'center' })
  }, [messages.length, isWaiting])

  return (
    <div className="flex min-h-[75dvh] flex-col gap-4">
      <PageHeader title="ai.title" />
      {!status && <LoadState error={error} retry={refetch} />}
      {status && (
        <>
          <div className={`flex gap-3 rounded-card p-4 ${tints.ok}`}>
            <Bot size={28} className="shrink-0" />
            <div className="space-y-1">
              <p className={cls('md')}>{pick('ai.hint')}</p>
              {status.configured && (
                <p className={`font-semibold ${cls('sm')}`}>
                  {fillIn(pick('ai.usedToday'), { n: status.used_today, m: status.limit })}
                </p>
              )}
            </div>
          </div>
          {!status.configured && <Alert kind="info" text="ai.off" />}
          {!messages.length && (
            <div className="flex flex-wrap gap-2">
              {suggestions.map((question) => (
                <ChipButton
                  key={question}
                  icon={<Sparkles size={16} className="shrink-0 text-emerald-deep" />}
                  text={question}
                  disabled={!status.configured}
                  onClick={() => ask(pick(question))}
                />
              ))}
            </div>
          )}
          <div role="log" className="flex flex-1 flex-col gap-2">
            {messages.map((message, index) => (
              <MessageBubble key={index} {...message} />
            ))}
            {isWaiting && <Text text="ai.thinking" tone="muted" className="card self-start px-4 py-2.5" />}
            {failure instanceof ApiError ? (
              <ErrorNote error={failure} />
            ) : (
              failure && <Alert text="ai.unreachable" />
            )}
            <div ref={listEnd} />
          </div>
          <BottomBar>
            <form
              className="flex w-full gap-2"
              onSubmit={(event) => {
                event.preventDefault()
                ask(typedQuestion)
              }}
            >
              <input
                aria-label={pick('ai.placeholder')}
                placeholder={pick('ai.placeholder')}
                maxLength={1000}
                enterKeyHint="send"
                disabled={!status.configured}
                value={typedQuestion}
                onChange={({ target }) => setTypedQuestion(target.value)}
                className={`min-w-0 flex-1 rounded-control border border-muted bg-surface px-4 ${ur ? 'urdu' : ''}`}
              />
              <Button
                icon={<Send size={18} className="rtl:-scale-x-100" />}
                text="ai.ask"
                disabled={!status.configured || !typedQuestion.trim()}
                loading={isWaiting}
              />
            </form>
          </BottomBar>
        </>
      )}
    </div>
  )
}

/** How many earlier messages are sent with a question, so that the assistant understands what the question refers to. */
const maxSentMessages = 8

/**
 * Sends one question at a time. If the server can't answer it, its text returns to the text field. `onAnswer` reads again how many
 * questions were used today.
 */
function useConversation(setTypedQuestion: (text: string) => void, onAnswer: () => void) {
  const { pick } = useUiLanguage()
  const lang = useLanguage()
  const [answeredMessages, setAnsweredMessages] = useState<AssistantMessage[]>([])
  const chatRequest = useMutation({
    mutationFn(question: string) {
      const history = answeredMessages.slice(-maxSentMessages).map(({ role, content }) => ({ role, content }))
      // The server may need several lookups for one answer, so wait up to three minutes.
      return apiPost('/api/v1/ai/chat', { question, history, lang }, { timeout: 180_000 })
    },
    onSuccess({ answer, tools }, question) {
      setAnsweredMessages([
        ...answeredMessages,
        { role: 'user', content: question },
        { role: 'assistant', content: answer || pick('ai.noAnswer'), tools },
      ])
      onAnswer()
    },
    onError: (_, question) => setTypedQuestion(question),
  })
  const pendingMessages: AssistantMessage[] = chatRequest.isPending
    ? [{ role: 'user', content: chatRequest.variables }]
    : []
  return {
    messages: [...answeredMessages, ...pendingMessages],
    isWaiting: chatRequest.isPending,
    failure: chatRequest.error,
    ask(text: string) {
      if (!text.trim() || chatRequest.isPending) return
      setTypedQuestion('')
      chatRequest.mutate(text.trim())
    },
  }
}

function MessageBubble({ role, content, tools }: AssistantMessage) {
  const { pick, cls } = useUiLanguage()
  return (
    <div
      className={`max-w-[88%] rounded-card px-4 py-2.5 ${role === 'user' ? 'self-end bg-ink text-white' : 'self-start border border-line bg-surface'}`}
    >
      <p className={`break-words whitespace-pre-line ${cls('lg')}`}>{content}</p>
      {!!tools?.length && (
        <p
          className={`mt-1 text-muted ${cls('sm')}`}
        >{`${pick('ai.lookedAt')}: ${tools.map((tool) => pick(`ai.tool.${tool}`)).join(', ')}`}</p>
      )}
    </div>
  )
}
