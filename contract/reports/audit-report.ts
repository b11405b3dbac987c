import { z } from 'zod'
import { file } from '../answers.ts'
import { ExportQuery } from '../documents.ts'
import { AuditQuery } from './periods.ts'

/** The sections in the order of the full report. */
export const AuditSectionName = z.enum([
  'summary',
  'insights',
  'sales',
  'purchases',
  'pnl',
  'cash',
  'expenses',
  'tax',
  'customers',
  'suppliers',
  'udhaar',
  'lending',
  'repairs',
  'inventory',
  'ageing',
  'products',
  'invoices',
  'verification',
  'checks',
  'staff',
  'security',
])
export type AuditSectionName = z.output<typeof AuditSectionName>

export const auditReportApi = {
  'GET /shop-audit/report': {
    query: AuditQuery.extend(ExportQuery.shape).extend({
      /** Section names separated by commas, in the wanted order. Default: all sections that the user may see. */
      sections: z
        .string()
        .transform((text) => text.split(',').filter(Boolean))
        .pipe(z.array(AuditSectionName).min(1))
        .optional(),
      mode: z.enum(['summary', 'detail']).default('summary'),
    }),
    answer: file,
  },
} as const
