import type { CallVoice } from '../../../../common/records/call.ts';
import { voiceEngineLabels } from '../../../../common/records/voice-offer.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { durationText } from '../../../../common/time/durations.ts';

/** `ownVoice`: this device's free voice runs the call. */
export function voiceLabel(voice?: Pick<CallVoice, 'engine' | 'mode'>, ownVoice = false): string {
  if (voice) return voiceEngineLabels[voice.engine] + (voice.mode === 'quiet' ? ' · quiet' : '');
  return ownVoice ? 'Voice chat' : 'Connecting…';
}

export function costLabel(voice: CallVoice, elapsedMs: number, perMinuteUsd?: number): string {
  if (voice.paid === 'plan') return voice.unofficial ? 'your plan · unofficial' : 'your plan';
  if (voice.paid === 'free') return 'free';
  return presentTexts([
    'API key',
    perMinuteUsd !== undefined && `~$${perMinuteUsd.toFixed(2)}/min`,
    voice.costUsd !== undefined && `${durationText(elapsedMs)} so far ≈ $${voice.costUsd.toFixed(2)}`,
  ]).join(' · ');
}

export interface VoiceRow {
  label: string;
  value: string;
}

export function voiceRows(
  voice: CallVoice | undefined,
  elapsedMs: number,
  perMinuteUsd?: number,
  ownVoice = false,
): VoiceRow[] {
  if (!voice) return [{ label: 'Voice', value: ownVoice ? 'Voice chat on this device' : 'Connecting…' }];
  const rows: Record<string, string | undefined> = {
    Voice: voiceEngineLabels[voice.engine],
    Model: voice.model,
    Account: voice.account,
    Cost: costLabel(voice, elapsedMs, perMinuteUsd),
    Plan: voice.planStatus,
    Mode: voice.mode === 'quiet' ? 'quiet – speaks only when asked' : 'live',
    'Words spoken': String(voice.wordsSpoken),
  };
  return Object.entries(rows).flatMap(([label, value]) => (value ? { label, value } : []));
}
