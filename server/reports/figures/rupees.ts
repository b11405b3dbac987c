import { type Paisa, type Rupees, toRupees } from '../../../contract/money.ts'

type InRupees<Figures> = {
  [Name in keyof Figures as Name extends `${infer Short}_paisa`
    ? Short
    : Name]: Name extends `${string}_paisa` ? Rupees : Figures[Name]
}

/** Figures on their way out: `net_sales_paisa` becomes `net_sales`, in rupees. All else stays. */
export const inRupees = <Figures extends object>(figures: Figures) =>
  Object.fromEntries(
    Object.entries(figures).map(([name, value]) =>
      name.endsWith('_paisa') ? [name.slice(0, -'_paisa'.length), toRupees(value)] : [name, value],
    ),
  ) as InRupees<Figures>

/** The same for amounts by a key: by reason, by category. */
export const eachInRupees = <Key extends string>(amounts: Record<Key, Paisa>) =>
  Object.fromEntries(Object.entries<Paisa>(amounts).map(([key, paisa]) => [key, toRupees(paisa)])) as Record<
    Key,
    Rupees
  >
