// Reads the settings section `routing`. A choice is "auto", "off", "local" (this PC), a login option or a model.
import type { Settings } from '../settings/settings.ts';
import { canBeOff, type ModelUse } from './model-uses.ts';

type Routing = Partial<Record<ModelUse, string>>;

export function routingOf(routing: Routing, use: ModelUse): string {
  const choice = routing[use]?.trim() || 'auto';
  return choice === 'off' && !canBeOff(use) ? 'auto' : choice;
}

/** Generated speech follows the reading voice until something is picked for it. */
export function effectiveRouting(routing: Routing, use: ModelUse): string {
  const choice = routingOf(routing, use);
  return choice === 'auto' && use === 'speech' ? routingOf(routing, 'tts') : choice;
}

export function pinnedRouting(routing: Routing, use: ModelUse): string | undefined {
  const choice = routingOf(routing, use);
  return choice === 'auto' || choice === 'off' ? undefined : choice;
}

/** The live call hears and speaks on this PC instead of through a realtime model. */
export function realtimeOff({ voice, routing }: Pick<Settings, 'voice' | 'routing'>): boolean {
  return voice.realtime !== 'auto' || routingOf(routing, 'voice') === 'local';
}

/** Dictation may go through the ChatGPT plan. */
export function sttViaPlan(routing: Routing): boolean {
  return ['auto', 'codex'].includes(routingOf(routing, 'stt'));
}
