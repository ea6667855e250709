import { hourMs, minuteMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';

/** How long a model's provider keeps a prompt in its cache. */
export function cacheLife(services: Services, modelId: string): { ms: number; words: string } {
  return ['claude', 'codex'].includes(engineOfModel(services, modelId))
    ? { ms: hourMs, words: 'an hour' }
    : { ms: 5 * minuteMs, words: 'five minutes' };
}

/** Whether the cache outlives a change of effort; nothing where that is not known. */
export function effortKeepsCache(services: Services, modelId: string): boolean | undefined {
  const [engine, model] = [engineOfModel(services, modelId), modelId.slice(modelId.indexOf(':') + 1)];
  if (engine === 'anthropic' || engine === 'openai') return false;
  if (engine === 'claude' && /^claude-(?:(?:opus|sonnet|haiku)-5-5|(?:fable|mythos)-(?:5-[1-9]|[6-9]))/.test(model))
    return true;
  return (engine === 'codex' && /^gpt-(?:[6-9]|\d{2,})/.test(model)) || undefined;
}

function engineOfModel({ catalog }: Services, modelId: string): string {
  return catalog.get(modelId)?.engine ?? modelId.replace(/:.*/s, '');
}
