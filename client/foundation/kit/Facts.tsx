import { Children, Fragment, type ReactNode } from 'react'

/** What is known of a row, on one line with dots between. What is missing is left out, and each keeps its direction. */
export const Facts = ({ children }: { children: ReactNode }) =>
  Children.toArray(children)
    .filter(Boolean)
    .map((fact, i) => (
      <Fragment key={i}>
        {i > 0 && ' · '}
        <bdi>{fact}</bdi>
      </Fragment>
    ))
