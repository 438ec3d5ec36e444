/** Giving the Gemini CLI the tools of Tarvio. */
export { GeminiSetupModal } from './gemini-setup-modal.tsx'
