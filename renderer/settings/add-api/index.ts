/** Adding models by an API key. */
export { AddApiModal } from './add-api-modal.tsx'
