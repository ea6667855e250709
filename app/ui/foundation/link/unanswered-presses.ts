import { newId } from '../../../../common/ids.ts';
import { asNumber, asObject, asText, isPlainObject } from '../../../../common/json.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { readLocalJson, writeLocal } from '../storage/local-store.ts';
import { lostAnswers } from './lost-answers.ts';

const key = 'ot.presses';
/** After that, the same words are meant anew. */
const repeatMs = 10 * minuteMs;

interface Press {
  once: string;
  settle(): void;
}

let secretPresses: Record<string, unknown> = {};

/**
 * The id for a call that makes something. The same call keeps it until it was answered, over a reload too, unless it carries a
 * secret.
 */
export function pressOf(method: string, params: unknown): Press | undefined {
  const lost = lostAnswers[method];
  const isSecret = lost === 'secret';
  if (!isSecret && lost !== 'once') return undefined;
  const { clientId: _, ...said } = isPlainObject(params) ? params : {};
  const name = `${method} ${JSON.stringify(said)}`;
  const once = asText(asObject(unanswered(isSecret)[name]).once) || newId('once');
  write({ ...unanswered(isSecret), [name]: { once, at: Date.now() } }, isSecret);
  return {
    once,
    settle() {
      const { [name]: settled, ...others } = unanswered(isSecret);
      if (asObject(settled).once === once) write(others, isSecret);
    },
  };
}

function unanswered(isSecret: boolean): Record<string, unknown> {
  const isRecent = (press: unknown) => Date.now() - (asNumber(asObject(press).at) ?? 0) < repeatMs;
  const noted = isSecret ? secretPresses : asObject(readLocalJson(key));
  return Object.fromEntries(Object.entries(noted).filter(([, press]) => isRecent(press)));
}

function write(presses: Record<string, unknown>, isSecret: boolean): void {
  if (isSecret) secretPresses = presses;
  else writeLocal(key, Object.keys(presses).length > 0 ? JSON.stringify(presses) : undefined);
}
