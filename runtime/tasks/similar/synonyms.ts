import { splitWords } from '../../../common/text/fold-text.ts';
import { stemWord } from '../../../common/text/search-text.ts';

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

export function synonymsOf(word: string): string[] {
  return partners.get(word) ?? partners.get(stemWord(word)) ?? partners.get(word.replace(/s$/, '')) ?? [];
}
