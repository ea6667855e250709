import { ftsQuery, minInside, stemForms } from '../../common/text/search-text.ts';
import { foldedWords } from '../../common/text/unparted-words.ts';
import type { Database } from './database.ts';

const maxWords = 12;
const maxLonger = 200;
/** Nothing else goes on meanwhile: for so many texts, it takes about a tenth of a second. */
const maxTexts = 100_000;

/**
 * The query for an index that also finds words inside longer ones, as "Schlüssel" in "Kellerschlüssel"; nothing when
 * the index holds no such word, or too many. It looks through all words of the index once.
 */
export function insideQuery(db: Database, index: 'messages_fts' | 'tasks_fts', text: string): string | undefined {
  const forms = foldedWords(text)
    .slice(0, maxWords)
    .flatMap(stemForms)
    .filter((form) => form.length >= minInside);
  const newest = Number(db.get(`SELECT max(id) AS id FROM ${index}_docsize`)?.id);
  if (forms.length === 0 || newest > maxTexts) return undefined;
  db.exec(`CREATE VIRTUAL TABLE IF NOT EXISTS temp.${index}_words USING fts5vocab(main, ${index}, row)`);
  const isInside = forms.map(() => 'instr(term, ?) > 1').join(' OR ');
  const longer = db
    .all(`SELECT term FROM temp.${index}_words WHERE ${isInside} ORDER BY doc DESC LIMIT ${maxLonger}`, forms)
    .map(({ term }) => String(term));
  if (longer.length === 0) return undefined;
  return ftsQuery(text, maxWords, (form) =>
    form.length < minInside ? [] : longer.filter((term) => term.indexOf(form) > 0),
  );
}
