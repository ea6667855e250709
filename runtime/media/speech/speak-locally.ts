import { refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import type { GeneratedMedia, GenerationRequest } from '../making/generation-request.ts';

export interface SpeakOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
  onStatus?(text: string): void;
}

/** Whether the local speech engine loads on this PC. */
export function localVoiceReady(_services: Services): boolean {
  return false;
}

export async function speakLocally(
  _services: Services,
  _request: GenerationRequest,
  _options: SpeakOptions = {},
): Promise<GeneratedMedia & { model: string; voice: string; language?: string }> {
  return refuseNotBuilt('the local voice');
}
