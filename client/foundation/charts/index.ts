export { BarChart } from './BarChart.tsx'
export { chartColours, DonutChart } from './DonutChart.tsx'
export { LineChart } from './LineChart.tsx'
export { axisMaximum, shortAmount, smoothCurvePath } from './scale.ts'
