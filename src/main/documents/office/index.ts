/** Makes Word, PowerPoint and Excel files and renders their pages. Import it on first use, never at start-up. */

export { OfficeGenerationService } from './generation-service.ts'
