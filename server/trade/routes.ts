import { exchanges } from './exchanges.ts'
import { installments } from './installments/installments.ts'
import { publicBills } from './paper/public-bill.ts'
import { salesExport } from './paper/sales-export.ts'
import { purchaseCorrections } from './purchases/corrections.ts'
import { purchasesExport } from './purchases/export.ts'
import { purchases } from './purchases/purchases.ts'
import { reminders } from './reminders.ts'
import { returns } from './returns/routes.ts'
import { amanatSales } from './sales/amanat.ts'
import { saleCustomer } from './sales/customer.ts'
import { heldSales } from './sales/held.ts'
import { sales } from './sales/sales.ts'

export const tradeRoutes = [
  purchases,
  purchaseCorrections,
  purchasesExport,
  returns,
  exchanges,
  sales,
  saleCustomer,
  salesExport,
  publicBills,
  installments,
  reminders,
  heldSales,
  amanatSales,
].flat()
