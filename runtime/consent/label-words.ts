import { priceRules } from '../../common/browser/price-words.ts';

// What the labels of buttons and fields say of the step that uses them, in English and German. What they say of money stands in
// `money-words.ts`.

/** Lower case, letters and digits alone, without what stands in brackets. */
export function normalizeLabel(label: string): string {
  return label
    .normalize('NFC')
    .toLowerCase()
    .replace(/[\u200b-\u200f\u202a-\u202e\u2066-\u2069]/g, '')
    .replace(/\([^)]*\)/g, ' ')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

/** Any of the phrases, as whole words; `signs`: or this, wherever it stands. */
export function wholeWords(phrases: string, signs?: RegExp): RegExp {
  const words = `(?<![\\p{L}\\p{N}])(?:${alternatives(phrases)})(?![\\p{L}\\p{N}])`;
  return new RegExp(signs ? `${words}|${signs.source}` : words, 'u');
}

function wholeLabel(phrases: string): RegExp {
  return new RegExp(`^(?:${alternatives(phrases)})$`, 'u');
}

export function alternatives(phrases: string): string {
  return phrases
    .split(',')
    .map((phrase) => phrase.trim())
    .join('|');
}

/** By what they say. */
export const terms = {
  publish: wholeLabel(
    String.raw`(?:\p{L}+ )?(?:posten|veröffentlichen|tweeten|twittern),
    (?:post|publish|tweet|toot|tröt)(?: (?:all|now|it|comment|reply|update))?, jetzt teilen, share now`,
  ),
  comment: wholeLabel(
    'teilen, share, kommentieren, comment, kommentar (?:senden|posten|absenden|abschicken|hinzufügen), add comment',
  ),
  reply: wholeLabel('antworten, reply, allen antworten, reply all, antwort (?:senden|posten|absenden), send reply'),
  send: /^(?:senden|absenden|abschicken|verschicken|versenden|send|submit)(?: |$)|(?:^| )(?:senden|absenden|abschicken|verschicken|versenden)$/u,
  /** In a whole sentence, such as "Really send it without a subject?" */
  sent: wholeWords(
    'senden, absenden, abschicken, verschicken, versenden, gesendet, abgeschickt, send, sent, submit, submitted',
  ),
  published: wholeWords('veröffentlichen, veröffentlicht, publish, published, share, teilen'),
  code: wholeWords('code, link, bestätigungscode, verification, passwort, password'),
  navigate: wholeWords(
    `weiter, next, continue, fortfahren, abbrechen, cancel, zurück, back, schließen, close, speichern, save, entwurf, draft,
    suchen, suche, search, anmelden, einloggen, log in, login, sign in, registrieren, sign up, akzeptieren, accept, ablehnen,
    reject, zustimmen, agree, warenkorb, einkaufswagen, cart, basket`,
  ),
  signIn: wholeWords('anmelden, einloggen, log in, login, sign in'),
  search: wholeWords('suche, suchen, durchsuchen, search'),
  postField:
    /(?<!\p{L})(?:kommentar|kommentier|comment|beitrag|tweet|was gibt s neues|what s happening)|(?<![\p{L}\p{N}])(?:poste?|posten|posts)(?![\p{L}\p{N}])/u,

  /** Where something is written, they send nothing to anybody: they leave, look, or change how the text is. */
  edit: wholeWords(
    `abbrechen, cancel, zurück, back, schließen, close, entwurf, draft, verwerfen, discard, suchen, suche, search, anmelden,
    einloggen, log in, login, sign in, warenkorb, einkaufswagen, cart, basket, attach, anhängen, datei, file, files, insert,
    einfügen, bold, fett, italic, kursiv, underline, format, font, schrift, link, emoji, signature, signatur, spell, preview,
    vorschau, options, optionen, menu, menü, more, mehr, less, weniger, show, anzeigen, hide, open, öffnen, new window,
    add, hinzufügen, remove, entfernen, delete, löschen, edit, bearbeiten, undo, redo, expand, minimize, maximize, details,
    address, adresse, another, andere, cc, bcc, priority, priorität, filter, sort, sortieren, help, hilfe, settings, einstellungen, view, ansicht, choose,
    select, auswählen, apply, anwenden, change, ändern, source, html, plain text, contacts, kontakte, responses`,
  ),
};

/** On the label as it is written. */
export const pricePattern = new RegExp(
  String.raw`${priceRules.price}|(?:\b(?:pro|per|im)|\/)\s?(?:monat|month|jahr|year|mo)(?!\p{L})`,
  'iu',
);
