/*
 * Tests two controls that hide part of their content until a tap: a card that collapses at phone
 * width, and a list of options that shortens itself. The window width and the language are global,
 * so hooks set the language before each test and put the width back after it.
 */
import { act, fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { switchLanguage } from '../text/translator.ts'
import { Card, ChoiceChips, NumberField } from './index.ts'

const desk = window.innerWidth
const resizeTo = (width: number) =>
  act(() => {
    // Assigning innerWidth fires no event, so the resize is dispatched by hand, once the new width
    // is in place.
    window.innerWidth = width
    window.dispatchEvent(new Event('resize'))
  })
beforeEach(() => act(() => switchLanguage('en')))
afterEach(() => resizeTo(desk))

function TaxCard() {
  const [rate, setRate] = useState('18')
  return (
    <Card title="settings.tax" hint="settings.taxHint" collapsedSummary="18%">
      <NumberField label="settings.taxRate" value={rate} onChange={setRate} />
    </Card>
  )
}

test('on a phone, a card is collapsed and shows a summary until the user taps it', () => {
  render(<TaxCard />)
  const field = screen.getByLabelText<HTMLInputElement>('Tax rate %')
  // A collapsed card keeps its field in the document under a hidden attribute, so the same element
  // can be checked throughout the test.
  const isShown = () => !field.closest('[hidden]')
  expect([isShown(), screen.queryByText('18%')]).toEqual([true, null])

  resizeTo(360)
  screen.getByText('18%')
  expect(isShown()).toBe(false)
  const head = screen.getByRole('button', { name: 'Sales tax' })
  fireEvent.click(head)
  expect([isShown(), screen.queryByText('18%')]).toEqual([true, null])

  // A card with an invalid value can't be collapsed. Otherwise the value would block every save, and nobody would find it.
  fireEvent.change(field, { target: { value: '1x8' } })
  fireEvent.click(head)
  expect([isShown(), document.activeElement]).toEqual([true, field])
  fireEvent.change(field, { target: { value: '17' } })
  // With 17 the field is valid again, so the first click collapses the card and the second opens
  // it. The value must survive both.
  fireEvent.click(head)
  fireEvent.click(head)
  expect([isShown(), field.value]).toEqual([true, '17'])
})

const brands = ['Samsung', 'Apple', 'Infinix', 'Tecno']

function Brands() {
  const [brand, setBrand] = useState('')
  return (
    <ChoiceChips
      initialCount={2}
      options={brands.map((value) => ({ value, text: { en: value } }))}
      value={brand}
      onChange={setBrand}
    />
  )
}

test('a long list of options shows only its first options, after a choice only the chosen option, and all on request', () => {
  render(<Brands />)
  const shown = () => brands.filter((brand) => screen.queryByRole('button', { name: brand }))
  const tap = (name: RegExp) => fireEvent.click(screen.getByRole('button', { name }))
  expect(shown()).toEqual(['Samsung', 'Apple'])
  tap(/^See all/)
  expect(shown()).toEqual(brands)
  tap(/^Tecno/)
  expect(shown()).toEqual(['Tecno'])
  // A tap on the chosen option shows all options again, because the user wants another one.
  tap(/^Tecno/)
  expect(shown()).toEqual(brands)
  // getByRole throws unless exactly one button matches, so this also proves that reopening the
  // list keeps the choice and adds no second one.
  expect(screen.getByRole('button', { pressed: true }).textContent).toBe('Tecno')
})
