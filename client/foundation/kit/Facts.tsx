import { Children, Fragment, type ReactNode } from 'react'

/** Also when its first word is "PTA" or "IMEI", by which a browser would take it for English. */
const isUrdu = (fact: ReactNode) => typeof fact === 'string' && /[\u0600-\u06FF]/.test(fact)

/** A line ends beside "PUR-000073", "R-000218" or "19-12-2026", never in it. */
const withWholeNumbers = (fact: ReactNode) =>
  typeof fact !== 'string'
    ? fact
    : fact.split(/(\b[A-Z]{1,4}-\d+|\b\d\d-\d\d-\d{4}\b)/).map((part, i) =>
        i % 2 ? (
          <span key={i} className="whitespace-nowrap">
            {part}
          </span>
        ) : (
          part
        ),
      )

/** What is known of a row, on one line with dots between. What is missing is left out, and each keeps its direction. */
export const Facts = ({ children }: { children: ReactNode }) =>
  Children.toArray(children)
    .filter(Boolean)
    .map((fact, i) => (
      <Fragment key={i}>
        {i > 0 && ' · '}
        <bdi dir={isUrdu(fact) ? 'rtl' : undefined}>{withWholeNumbers(fact)}</bdi>
      </Fragment>
    ))
