/*
 * Describes eight media tools to the model: making, editing and varying images, speech from text
 * and text from speech, video, embeddings and moderation. It is data alone and runs nothing. Each
 * entry is filed under the name by which the tool is called and joins a description, the
 * parameters and the list of those that must be given. The model chooses a tool and fills in its
 * arguments from these texts, so a change of wording can change what agents do. The executors are
 * made elsewhere, by `createMediaTools`, and have to answer to the same names and parameters.
 */
import type { AgentToolDefinitions } from '../tool-definitions.ts'

/**
 * A parameter that is missing from `required` is optional, and the defaults are told only in
 * words. The same goes for limits, such as 1 to 4 images or 4096 characters of speech: nothing
 * here enforces them, so a limit that changes in an executor has to be changed in its text too.
 * The notation with `![…](<path>)` tells the model how to show a result to the user. The type
 * check at the end compares the shape of the entries but keeps their exact names in the type, so a
 * malformed entry fails when the types are checked, not when an agent runs.
 */
export const MEDIA_TOOL_DEFINITIONS = {
  image_generate: {
    description:
      'Generate one or more images from a text prompt. Routes to whatever image-capable provider the user has connected (OpenAI gpt-image-*, Google Imagen, Replicate Flux, xAI Aurora, etc.). Returns the generated file path. The user sees the picture where your reply says ![what it shows](<path>).',
    parameters: {
      prompt: { type: 'string', description: 'Detailed description of what to generate.' },
      size: { type: 'string', description: 'Output dimensions (e.g. 1024x1024).' },
      n: { type: 'number', description: 'How many variations (1–4). Default 1.' },
      model: { type: 'string', description: 'Optional explicit model id. Sent verbatim to the provider.' },
    },
    required: ['prompt'],
  },
  image_edit: {
    description:
      'Edit an existing image with a text prompt (optional PNG mask). Routes to OpenAI gpt-image-1 or Google Gemini Flash Image.',
    parameters: {
      image_path: { type: 'string', description: 'Absolute path to the source image (PNG/JPG/WEBP).' },
      prompt: { type: 'string', description: 'Description of the desired edit.' },
      mask_path: { type: 'string', description: 'Optional PNG mask (transparent regions = repaint).' },
      size: {
        type: 'string',
        description: 'The nearest to the shape of the source: 1024x1024 (default), 1024x1536 or 1536x1024.',
      },
      n: { type: 'number' },
      model: { type: 'string' },
    },
    required: ['image_path', 'prompt'],
  },
  image_variation: {
    description:
      'Generate stylistic variations of an existing image (no prompt). Backed by dall-e-2 or Gemini Flash Image.',
    parameters: {
      image_path: { type: 'string', description: 'Absolute path to source image.' },
      size: { type: 'string' },
      n: { type: 'number' },
      model: { type: 'string' },
    },
    required: ['image_path'],
  },
  tts_speak: {
    description:
      'Synthesise speech from text. Routes to OpenAI tts-*, Google Gemini TTS, or ElevenLabs depending on which key is connected.',
    parameters: {
      text: { type: 'string', description: 'Up to 4096 characters per call.' },
      voice: { type: 'string', description: 'Voice preset (alloy/echo/fable/onyx/nova/shimmer/ash/sage/coral).' },
      format: { type: 'string', description: 'mp3 | wav | opus | aac | flac' },
      speed: { type: 'number', description: '0.25–4. Default 1.' },
      model: { type: 'string' },
    },
    required: ['text'],
  },
  audio_transcribe: {
    description: 'Transcribe an audio file to text. Routes to Whisper, Gemini multi-modal STT, or ElevenLabs Scribe.',
    parameters: {
      audio_path: {
        type: 'string',
        description: 'Absolute path to the audio file (mp3/m4a/wav/webm/ogg/flac/opus). Up to 25 MB.',
      },
      language: { type: 'string' },
      prompt: { type: 'string' },
      model: { type: 'string' },
    },
    required: ['audio_path'],
  },
  video_generate: {
    description:
      'Generate a 4–8 second video from a text prompt using Google Veo. Long-running (~30–120s). Returns the saved file path. The user can open it where your reply says [watch it](<path>). If one was ordered and never arrived, order it with exactly the same prompt and settings: it is paid for, and comes then.',
    parameters: {
      prompt: { type: 'string' },
      duration_seconds: { type: 'number', description: '4 / 6 / 8. Default 8.' },
      aspect_ratio: { type: 'string', description: '16:9 | 9:16 | 1:1' },
      model: { type: 'string' },
    },
    required: ['prompt'],
  },
  text_embed: {
    description:
      'Generate semantic embedding vectors for text. Returns the full vector(s). Useful for memory features or semantic search.',
    parameters: {
      input: { type: 'string', description: 'Text to embed (single string).' },
      model: { type: 'string' },
    },
    required: ['input'],
  },
  moderate_content: {
    description:
      "Check text against OpenAI's moderation policy. Returns flagged bool + per-category scores. Free on OpenAI.",
    parameters: {
      text: { type: 'string' },
      model: { type: 'string' },
    },
    required: ['text'],
  },
} satisfies AgentToolDefinitions
