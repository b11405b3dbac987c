export default import.meta.glob('./ur/*.json', { eager: true, import: 'default' })
