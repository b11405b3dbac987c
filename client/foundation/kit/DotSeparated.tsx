import { Children, Fragment, type ReactNode } from 'react'

/**
 * Whether a text contains Urdu letters, and so runs from right to left. A browser looks only at the first letter, and would get
 * an Urdu text wrong that begins with "PTA".
 */
export const isUrdu = (detail: ReactNode) => typeof detail === 'string' && /[\u0600-\u06FF]/.test(detail)

/**
 * Keeps "PUR-000073", "19-12-2026", phone numbers and IMEIs in one piece: a line never breaks inside them, and if it is cut off,
 * "…" replaces the whole number.
 */
const preventNumberBreaks = (detail: ReactNode) =>
  typeof detail !== 'string'
    ? detail
    : detail.split(/(\b[A-Z]{1,4}-\d+|\b\d\d-\d\d-\d{4}\b|\b\d{11,15}\b)/).map((part, i) =>
        i % 2 ? (
          <span key={i} className="whitespace-nowrap in-[.one-line:not(.line-through)]:inline-block">
            {part}
          </span>
        ) : (
          part
        ),
      )

/** Joins details in one line, separated by dots. Empty ones are left out, and each keeps its own text direction. */
export const DotSeparated = ({ children }: { children: ReactNode }) =>
  Children.toArray(children)
    .filter(Boolean)
    .map((detail, i) => (
      <Fragment key={i}>
        {i > 0 && ' · '}
        <bdi dir={isUrdu(detail) ? 'rtl' : undefined}>{preventNumberBreaks(detail)}</bdi>
      </Fragment>
    ))
