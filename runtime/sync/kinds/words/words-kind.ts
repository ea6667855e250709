import { asObject, asText } from '../../../../common/json.ts';
import { wordsInFiles } from '../../../security/gate/words-in-files.ts';
import type { Services } from '../../../services.ts';
import type { RecordKind } from '../sync-kind.ts';

const maxPeople = 50;

/** Whose words files hold, by their content: it holds on a person's other PCs, by whatever way a file comes there. */
export function wordsKind({ kv }: Pick<Services, 'kv'>): RecordKind {
  const has = (key: string) => kv.has(wordsInFiles, key);
  return {
    name: 'words',
    keys: () => kv.keys(wordsInFiles),
    has,
    read: (key) => (has(key) ? { state: kv.get(wordsInFiles, key) ?? null } : undefined),
    write(key, { state }, { at }) {
      const { people, path } = asObject(state);
      if (!/^[0-9a-f]{64}$/.test(key) || !Array.isArray(people) || people.length > maxPeople)
        throw new Error('not the words of a file');
      kv.set(wordsInFiles, key, { people: people.map(asText).filter(Boolean), path: asText(path) }, at);
      return undefined;
    },
    drop: (key) => void kv.delete(wordsInFiles, key),
    emit: () => {},
  };
}
