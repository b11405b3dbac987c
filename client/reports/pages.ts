export { AssistantPage } from './assistant/AssistantPage.tsx'
export { DayReportPage } from './day/DayReportPage.tsx'
