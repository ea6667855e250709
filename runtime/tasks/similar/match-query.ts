import { splitWords } from '../../../common/text/fold-text.ts';
import { foldForMatch, keywordsOf } from '../../../common/text/keywords.ts';
import { stemWord } from '../../../common/text/search-text.ts';

const maxPrefixTerms = 28;
const maxIds = 4;

/** German and English words of office work, folded. Each pair holds in both directions. */
const synonymPairs = `
  rechnung-invoice kunde-customer kunde-client angebot-quote angebot-offer vertrag-contract termin-appointment
  besprechung-meeting aufgabe-task fehler-error fehler-bug hochladen-upload herunterladen-download bild-image
  datei-file ordner-folder konto-account zahlung-payment preis-price steuer-tax bericht-report entwurf-draft
  veroeffentlichen-publish einstellung-setting anleitung-guide schritt-step webseite-website nutzer-user
  mitarbeiter-employee projekt-project frist-deadline ziel-goal lieferant-supplier bestellung-order
  versand-shipping umsatz-revenue ausgabe-expense beleg-receipt vorlage-template schnitt-edit aufnahme-recording
  untertitel-subtitle zusammenfassung-summary speichern-save loeschen-delete suche-search einrichtung-setup
  anmeldung-login`
  .trim()
  .split(/\s+/)
  .map(splitWords);

const partners = new Map<string, string[]>();
for (const pair of synonymPairs) {
  for (const word of pair)
    partners.set(word, [...(partners.get(word) ?? []), ...pair.filter((other) => other !== word)]);
}

interface MatchQuery {
  /** For FTS5; absent when the text has no keyword. */
  match?: string;
  tokens: string[];
  ids: string[];
  /** The stems and synonyms of the tokens. */
  added: string[];
}

/** A query for any of the text's words in either language; codes such as "INV-2024-0042" count as a whole too. */
export function matchQuery(text: string, { maxTokens = 16 } = {}): MatchQuery {
  const tokens = keywordsOf(text).slice(0, maxTokens);
  const ids = idLikeTokens(text);
  const related = new Set(tokens.flatMap((token) => [stemWord(token), ...synonymsOf(token)]));
  // A token is searched as a prefix, so it finds its longer forms by itself.
  const added = [...related].filter((word) => word.length >= 3 && !tokens.some((token) => word.startsWith(token)));
  if (tokens.length === 0) return { tokens, ids, added };

  const phrases = ids.map((id) => splitWords(foldForMatch(id))).filter((words) => words.length > 1);
  const terms = [...tokens, ...added].slice(0, maxPrefixTerms).map(prefixTerm);
  return { match: [...phrases.map((words) => `"${words.join(' ')}"`), ...terms].join(' OR '), tokens, ids, added };
}

export function prefixTerm(word: string): string {
  return `"${word.replaceAll('"', '')}"*`;
}

/** Invoice numbers, versions, ticket names and their like. */
export function idLikeTokens(text: string): string[] {
  const runs = text.match(/[A-Za-z0-9](?:[\w.:/#-]*[A-Za-z0-9])?/g) ?? [];
  return [...new Set(runs.filter(isIdLike))].slice(0, maxIds);
}

function isIdLike(run: string): boolean {
  return /\d/.test(run) && run.length >= (/[A-Za-z]/.test(run) ? 4 : 5);
}

function synonymsOf(word: string): string[] {
  return partners.get(word) ?? partners.get(stemWord(word)) ?? partners.get(word.replace(/s$/, '')) ?? [];
}
