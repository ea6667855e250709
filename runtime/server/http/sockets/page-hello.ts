import { dropUndefined } from '../../../../common/columns.ts';
import { asText, type JsonObject } from '../../../../common/json.ts';
import type { PageWelcome } from '../../../../common/page-line.ts';
import type { CallerScope } from '../../../../common/rpc.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { isStartsToken } from '../../../devices/web-app/pwa-service.ts';
import type { RequestFacts } from '../../../net/incoming/request-facts.ts';
import type { Services } from '../../../services.ts';
import type { ProvenKey } from '../../../storage/devices/token-rows.ts';
import type { TokenChecks } from '../token-checks.ts';
import { callerOf, type Refusal } from './hello.ts';

const maxBrowserName = 60;

interface Parts {
  services: Pick<Services, 'pwa' | 'people'>;
  tokens: TokenChecks;
}

/** Judges what a page says once both sides have proved themselves. Without a scope the line ends with the welcome. */
export function answerPageHello(
  { token, wish, name, port, former }: JsonObject,
  key: ProvenKey,
  facts: RequestFacts,
  { services, tokens }: Parts,
): Refusal | { welcome: PageWelcome; scope?: CallerScope } {
  const caller = callerOf(asText(token) || key, true, facts, tokens);
  if ('code' in caller) return caller;
  if (!token) {
    // Whoever took another port of this computer can pass the frames of a page on, and must not read or change any.
    return { scope: caller, welcome: { open: facts.loopback && port === facts.localPort } };
  }
  if (wish === 'whose') {
    const person = caller.kind === 'person' ? services.people.get(caller.personId) : undefined;
    const ofStart = isStartsToken(caller) || undefined;
    return { welcome: dropUndefined({ person: person && { id: person.id, name: person.name }, ofStart }) };
  }
  const browserName = firstChars(asText(name) || 'Browser', maxBrowserName);
  const isKept = services.pwa.addKey(key, caller, browserName, asText(former));
  return isKept ? { welcome: {} } : { code: 4401, reason: 'unauthorized' };
}
