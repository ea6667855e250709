// Reads the settings section `routing`. A choice is "auto", "off", "local" (this PC), a login option or a model.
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

/** Dictation may go through the ChatGPT plan. */
export function sttViaPlan(routing: Routing): boolean {
  return ['auto', 'codex'].includes(routingOf(routing, 'stt'));
}
