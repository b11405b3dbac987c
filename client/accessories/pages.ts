export { AccessoriesPage } from './AccessoriesPage.tsx'
export { AccessoryDetailPage } from './item/AccessoryDetailPage.tsx'
export { AccessoryReportsPage } from './reports/AccessoryReportsPage.tsx'
