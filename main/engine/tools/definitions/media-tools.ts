import type { ToolDefinition } from './tool-definition.ts'

export const MEDIA_TOOLS = {
  image_generate: {
    description:
      'Generates images, which are shown inline. In your reply describe what was generated instead of repeating the prompt.',
    parameters: {
      prompt: { type: 'string', description: 'What the image shows.' },
      size: { type: 'string', description: 'By default 1024x1024.', enum: ['1024x1024', '1024x1536', '1536x1024'] },
      n: { type: 'number', description: 'How many: 1 to 4, by default 1.' },
      model: { type: 'string', description: 'Model to use; sent as given.' },
    },
    required: ['prompt'],
  },
  tts_speak: {
    description:
      'Speaks a text. The speech is played inline as an audio bubble, and saved in the audio folder of the user data.',
    parameters: {
      text: { type: 'string', description: 'What to say: up to 4096 characters.' },
      voice: {
        type: 'string',
        description: 'By default alloy.',
        enum: ['alloy', 'echo', 'fable', 'onyx', 'nova', 'shimmer', 'ash', 'sage', 'coral'],
      },
      format: { type: 'string', description: 'By default mp3.', enum: ['mp3', 'wav', 'opus', 'aac', 'flac'] },
      speed: { type: 'number', description: '0.25 to 4, by default 1.' },
      model: { type: 'string', description: 'Model to use instead of the default.' },
    },
    required: ['text'],
  },
  audio_transcribe: {
    description: 'Transcribes an audio file to text.',
    parameters: {
      audio_path: {
        type: 'string',
        description:
          'Absolute path in Desktop, Downloads, Documents, Music, Movies or the user-data folder; mp3, m4a, wav, webm, ogg, flac or opus; up to 25 MB.',
      },
      language: { type: 'string', description: 'BCP-47 code of the language.' },
      prompt: { type: 'string', description: 'Words and names that occur in it.' },
      model: { type: 'string', description: 'Model to use instead of the default.' },
    },
    required: ['audio_path'],
  },
  image_edit: {
    description: 'Edits an image from a text prompt. The result is shown inline.',
    parameters: {
      image_path: {
        type: 'string',
        description:
          'Absolute path in Desktop, Downloads, Documents, Pictures or the user-data folder; png, jpg or webp; up to 25 MB.',
      },
      prompt: { type: 'string', description: 'What to change.' },
      mask_path: {
        type: 'string',
        description: 'Absolute path of a PNG whose transparent pixels mark the area to change.',
      },
      size: {
        type: 'string',
        description: 'The nearest to the shape of the source. By default 1024x1024.',
        enum: ['1024x1024', '1024x1536', '1536x1024'],
      },
      n: { type: 'number', description: 'How many: 1 to 4, by default 1.' },
      model: { type: 'string', description: 'Model to use instead of the default.' },
    },
    required: ['image_path', 'prompt'],
  },
  image_variation: {
    description: 'Makes variations of an image, without a prompt.',
    parameters: {
      image_path: { type: 'string', description: 'Absolute path of the image, as for image_edit.' },
      size: { type: 'string', description: 'By default 1024x1024.', enum: ['256x256', '512x512', '1024x1024'] },
      n: { type: 'number', description: 'How many: 1 to 4, by default 1.' },
      model: { type: 'string', description: 'Model to use instead of the default.' },
    },
    required: ['image_path'],
  },
  text_embed: {
    description: 'Returns the full embedding vectors of one or more texts.',
    parameters: {
      input: {
        anyOf: [{ type: 'string' }, { type: 'array', items: { type: 'string' } }],
        description: 'A text or a list of texts.',
      },
      model: { type: 'string', description: 'Model to use instead of the default.' },
    },
    required: ['input'],
  },
  video_generate: {
    description:
      'Generates a video of 4 to 8 seconds, which is shown inline. It takes about 30 to 120 seconds and needs a Google AI Studio key. If one was ordered and never arrived, order it with exactly the same prompt and settings: it is paid for, and comes then.',
    parameters: {
      prompt: { type: 'string', description: 'What the video shows.' },
      duration_seconds: { type: 'number', description: 'By default 8.', enum: [4, 6, 8] },
      aspect_ratio: { type: 'string', description: 'By default 16:9.', enum: ['16:9', '9:16', '1:1'] },
      model: { type: 'string', description: 'Model to use instead of the default.' },
    },
    required: ['prompt'],
  },
  moderate_content: {
    description:
      'Checks text against the moderation policy. Returns whether it is flagged, and a score for each category. Use it before posting generated text on public surfaces.',
    parameters: {
      text: { type: 'string', description: 'The text to check.' },
      model: { type: 'string', description: 'By default omni-moderation-latest.' },
    },
    required: ['text'],
  },
} satisfies Record<string, ToolDefinition>
