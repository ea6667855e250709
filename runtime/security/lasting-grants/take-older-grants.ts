import { asText, isPlainObject } from '../../../common/json.ts';
import type { SecuritySettings } from '../../../common/security/security-settings.ts';
import type { Services } from '../../services.ts';
import { loginPass } from '../secrets/login-pass.ts';
import { allowFor, allowLogin, keepGrant } from './lasting-grants.ts';

/** The ids of people are the last words of such a key, and a name among them may have blanks. */
const beforePerson = / (?=(?:per_|ext:|app:)|(?:owner|script)(?: |$))/;

/** Versions before 0.3.47 kept each kind for itself, by ids that could come to name something else. */
export function takeOlderGrants(
  services: Pick<Services, 'clock' | 'db' | 'kv' | 'numbers' | 'secrets' | 'agents' | 'people'>,
): void {
  const { kv, db, secrets } = services;
  const take = <Value>(ns: string, keep: (words: string[], people: string[], value: Value | undefined) => void) => {
    for (const { key, value } of kv.list<Value>(ns)) {
      const [first = '', ...people] = key.split(beforePerson);
      keep(first.split(' '), people, value);
      kv.delete(ns, key);
    }
  };
  db.tx(() => {
    take<Partial<SecuritySettings>>('security.colleagues', ([agentId = ''], people, opened) => {
      if (isPlainObject(opened)) allowFor(services, { agentId, people }, opened);
    });
    take<unknown>('security.logins', ([id = '', site = '', agentId = ''], people, value) => {
      const entry = secrets.store.group(id) ?? secrets.store.secret(id);
      const crowd = people.length > 0 ? { agentId, people } : undefined;
      if (value === 'always' && entry) allowLogin(services, loginPass(entry, site), 'place', crowd);
    });
    for (const { key, value } of kv.list('apps', 'told:')) {
      const id = key.slice('told:'.length);
      keepGrant(services, 'app', { id, key: asText(value), name: id });
      kv.delete('apps', key);
    }
  });
}
