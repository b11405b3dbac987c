declare module 'virtual:texts' {
  const packed: string
  export default packed
}

declare module 'virtual:help-topics' {
  const topics: string[]
  export default topics
}
