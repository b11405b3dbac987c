declare module 'virtual:texts' {
  const packed: string
  export default packed
}

declare module 'virtual:sign-in-texts' {
  const packed: string
  export default packed
}

declare module 'virtual:site-texts' {
  const packed: string
  export default packed
}

declare module 'virtual:help-topics' {
  const topics: string[]
  export default topics
}
