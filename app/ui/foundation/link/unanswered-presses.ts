import { newId } from '../../../../common/ids.ts';
import { asNumber, asObject, asText, isPlainObject } from '../../../../common/json.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { readLocalJson, writeLocal } from '../storage/local-store.ts';

const key = 'ot.presses';
/** After that, the same words are meant anew. */
const repeatMs = 10 * minuteMs;

interface Press {
  once: string;
  settle(): void;
}

/** The id for a call that makes something. The same call keeps it until it was answered, over a reload too. */
export function pressOf(method: string, params: unknown): Press {
  const { clientId: _, ...said } = isPlainObject(params) ? params : {};
  const name = `${method} ${JSON.stringify(said)}`;
  const once = asText(asObject(unanswered()[name]).once) || newId('once');
  write({ ...unanswered(), [name]: { once, at: Date.now() } });
  return {
    once,
    settle() {
      const { [name]: settled, ...others } = unanswered();
      if (asObject(settled).once === once) write(others);
    },
  };
}

function unanswered(): Record<string, unknown> {
  const isRecent = (press: unknown) => Date.now() - (asNumber(asObject(press).at) ?? 0) < repeatMs;
  return Object.fromEntries(Object.entries(asObject(readLocalJson(key))).filter(([, press]) => isRecent(press)));
}

function write(presses: Record<string, unknown>): void {
  writeLocal(key, Object.keys(presses).length > 0 ? JSON.stringify(presses) : undefined);
}
