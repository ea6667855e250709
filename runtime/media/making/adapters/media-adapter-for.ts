import { isCliProvider } from '../../../../common/models/coding-agents.ts';
import { elevenLabsAdapter } from './eleven-labs-adapter.ts';
import { falAdapter } from './fal/fal-adapter.ts';
import { geminiMediaAdapter } from './gemini/gemini-media-adapter.ts';
import type { MediaAdapter } from './media-adapter.ts';
import { openAiMediaAdapter } from './open-ai-media-adapter.ts';

export function mediaAdapterFor(provider: string): MediaAdapter | undefined {
  if (isCliProvider(provider) || provider === 'anthropic') return undefined;
  if (provider === 'google') return geminiMediaAdapter;
  if (provider === 'elevenlabs') return elevenLabsAdapter;
  return provider === 'fal' ? falAdapter : openAiMediaAdapter;
}
