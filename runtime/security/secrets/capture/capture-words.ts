import { isPlainObject } from '../../../../common/json.ts';
import { findSecrets } from '../../../../common/redaction/find-secrets.ts';
import type { Services } from '../../../services.ts';
import { storeFoundSecrets } from './store-found-secrets.ts';

type Vault = Pick<Services, 'secrets'>;

interface Writing {
  /** Only the person's keys are captured: an agent must not fill the vault by writing. */
  byPerson: boolean;
  chatId?: string;
}

/**
 * What somebody wrote for agents to read, with handles in place of every key and password: those that the person typed
 * go into the vault first, and what the vault holds is masked whoever writes. The value may hold texts at any depth.
 * Only keys to be stored make it a promise.
 */
export function captureWords<Value>(services: Vault, value: Value, writing: Writing): Value | Promise<Value> {
  if (writing.byPerson && textsIn(value).some((text) => findSecrets(text).length > 0))
    return services.secrets.captures.run(() => storeWords(services, value, writing));
  return maskWords(services, value);
}

/** As the words that were captured read now. */
export function maskWords<Value>({ secrets }: Vault, value: Value): Value {
  return mapTexts(value, (text) => secrets.redact(text));
}

/** `captureWords`, inside a job of the vault's `captures`. */
export async function storeWords<Value>(services: Vault, value: Value, { byPerson, chatId }: Writing): Promise<Value> {
  const stored = new Map<string, string>();
  for (const text of byPerson ? textsIn(value) : []) {
    const found = findSecrets(text);
    if (found.length > 0) stored.set(text, (await storeFoundSecrets(services, text, found, chatId)).text);
  }
  return mapTexts(value, (text) => services.secrets.redact(stored.get(text) ?? text));
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return Array.isArray(value) || isPlainObject(value) ? Object.values(value).flatMap(textsIn) : [];
}

function mapTexts<Value>(value: Value, change: (text: string) => string): Value {
  const mapped = (part: unknown): unknown => {
    if (typeof part === 'string') return change(part);
    if (Array.isArray(part)) return part.map(mapped);
    if (!isPlainObject(part)) return part;
    return Object.fromEntries(Object.entries(part).map(([key, inner]) => [key, mapped(inner)]));
  };
  return mapped(value) as Value;
}
