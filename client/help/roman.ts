export default import.meta.glob('./roman/*.json', { eager: true, import: 'default' })
