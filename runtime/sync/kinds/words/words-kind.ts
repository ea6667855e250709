import { asNumber, asObject, asText, isGiven } from '../../../../common/json.ts';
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
      const { people, path, alone, size, shown } = asObject(state);
      if (!/^[0-9a-f]{64}$/.test(key) || !Array.isArray(people) || people.length > maxPeople)
        throw new Error('not the words of a file');
      const texts = (list: unknown) =>
        Array.isArray(list) ? list.slice(0, maxPeople).map(asText).filter(Boolean) : [];
      const ofOwner = alone === true && { alone, size: asNumber(size), ...(isGiven(shown) && { shown: texts(shown) }) };
      kv.set(wordsInFiles, key, { people: texts(people), path: asText(path), ...ofOwner }, at);
      return undefined;
    },
    drop: (key) => void kv.delete(wordsInFiles, key),
    emit: () => {},
  };
}
