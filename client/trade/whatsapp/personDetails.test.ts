import { expect, test } from 'vitest'
import { splitPersonDetails } from './personDetails.ts'

test.each([
  ['Ali 2', { name: 'Ali 2' }],
  ['۰۳۴۵ ۱۲۳۴۵۶۷', { phone: '03451234567' }],
  ['3520212345671', { cnic: '35202-1234567-1' }],
  ['+34 612 345 678', { phone: '+34612345678' }],
  ['8613812345678', { phone: '+8613812345678' }],
  ['Wang 86 138 1234 5678', { name: 'Wang', phone: '+8613812345678' }],

  ['Ali (0345 1234567)', { name: 'Ali', phone: '03451234567' }],
  ['Ali (0300) 1234567', { name: 'Ali', phone: '03001234567' }],
  ['(0300) 1234567 Ali', { name: 'Ali', phone: '03001234567' }],
  ['Ali ph: (+92) 300 1234567', { name: 'Ali', phone: '03001234567' }],
  ['Ali (Saddar) 0300-1234567', { name: 'Ali (Saddar)', phone: '03001234567' }],

  ['0333 4455 66778', { incompleteNumber: '0333 4455 66778' }],
  ['4567', { incompleteNumber: '4567' }],
  ['352021234567', { incompleteNumber: '352021234567' }],
  ['Ali (0300) 123456', { name: 'Ali', incompleteNumber: '(0300) 123456' }],

  ['Ali 35202-1234567-1 0345 1234567', { name: 'Ali', cnic: '35202-1234567-1', phone: '03451234567' }],
  [
    'Shop no 2 Ali CNIC 35202-1234567-1 ph no. 0345 1234567 Lahore',
    { name: 'Shop no 2 Ali Lahore', cnic: '35202-1234567-1', phone: '03451234567' },
  ],
])('%j is split into the name, phone number and CNIC of a person', (text, details) => {
  expect(splitPersonDetails(text)).toEqual(details)
})
