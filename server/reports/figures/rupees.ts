import { type Paisa, type Rupees, toRupees } from '../../../contract/money.ts'

type InRupees<Figures> = {
  [Name in keyof Figures as Name extends `${infer Short}_paisa`
    ? Short
    : Name]: Name extends `${string}_paisa` ? Rupees : Figures[Name]
}

/** Converts figures for an answer: `net_sales_paisa` becomes `net_sales`, in rupees. Other fields stay the same. */
export const inRupees = <Figures extends object>(figures: Figures) =>
  Object.fromEntries(
    Object.entries(figures).map(([name, value]) =>
      name.endsWith('_paisa') ? [name.slice(0, -'_paisa'.length), toRupees(value)] : [name, value],
    ),
  ) as InRupees<Figures>

/** Converts amounts that are stored by a key, such as a reason or category, into rupees. */
export const eachInRupees = <Key extends string>(amounts: Record<Key, Paisa>) =>
  Object.fromEntries(Object.entries<Paisa>(amounts).map(([key, paisa]) => [key, toRupees(paisa)])) as Record<
    Key,
    Rupees
  >
