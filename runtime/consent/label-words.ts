import { priceRules } from '../../common/browser/price-words.ts';
import { paysAbroad, paysInSigns } from './pay-words-abroad.ts';

// What the labels of buttons and fields say of the step that uses them, in English and German.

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

/** The whole label, but for a number and words that add nothing. */
function commandLabel(phrases: string): RegExp {
  const rest = 'now|jetzt|and|und|for|für|it|order|amount|betrag|eur|euro|usd|gbp|chf|\\d+';
  return new RegExp(`^(?:(?:jetzt|yes|ja) )?(?:${alternatives(phrases)})(?: (?:${rest}))*$`, 'u');
}

function alternatives(phrases: string): string {
  return phrases
    .split(',')
    .map((phrase) => phrase.trim())
    .join('|');
}

const payment = 'payment|zahlung|überweisung|purchase|kauf|einkauf|transfer|donation|spende';
/** They end a payment or an order. */
const lastSteps = `kauf abschließen, bestellung aufgeben, bestellung abschicken, bestellung abschließen,
  bestellung bestätigen, place order, place your order, complete order, submit order, confirm order, confirm your order,
  überweisen, send money, transfer money, transfer funds, geld (?:senden|schicken|überweisen),
  (?:confirm|make|submit|complete|authori[sz]e|send|approve|finish|release) (?:(?:your|the|this|my) )?(?:${payment}),
  (?:${payment}) (?:bestätigen|ausführen|abschließen|freigeben|senden|absenden|abschicken|durchführen|autorisieren|tätigen)`;
/** By what they say. */
export const terms = {
  /** As links they pay too, where a price stands beside them; "Buy" mostly leads to a page about it. */
  lastStep: wholeWords(lastSteps),
  pay: wholeWords(
    `bezahlen, zahlen, pay, kaufen, buy, purchase, bestellen, order now, spenden, donate, (?<!termin )buchen, book now, ${lastSteps},
    ${paysAbroad}`,
    paysInSigns,
  ),
  /** They pay where a price, a card or an account stands beside them. */
  order: wholeWords(
    'abonnieren, subscribe, upgrade, upgraden, abo abschließen',
    commandLabel(
      `order, transfer, confirm, bestätigen, authori[sz]e, autorisieren, freigeben, approve, genehmigen, reserve, reservieren,
      verbindlich reservieren, book, place bid, bid, bieten, mieten, rent, top up, aufladen, start subscription`,
    ),
  ),
  /** They pay where both an amount and a card or an account stand beside them. */
  go: commandLabel(
    `submit, send, senden, absenden, abschicken, ok, okay, yes, ja, complete, finish, fertig, abschließen, done, accept,
    akzeptieren, agree, zustimmen, start, go, los, los geht s, proceed, ausführen`,
  ),
  /** A link mostly leads on, but some pages pay at an address. */
  payLink: wholeWords(
    `^(?:pay|zahlen|bezahlen|buy now|book now|jetzt (?:be)?zahlen|jetzt kaufen|jetzt buchen), confirm, complete, renew, invest, place, submit, finish, bestätigen, abschließen, freigeben, verlängern, investieren`,
  ),
  checkout: wholeWords('checkout, check out, zur kasse'),
  leave: wholeWords(
    'abbrechen, cancel, zurück, back, schließen, close, bearbeiten, edit, ändern, change, entfernen, remove',
  ),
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
  /** They end something, or begin it. */
  commit: wholeWords(
    `book, reserve, renew, invest, confirm, complete, finish, subscribe, start, activate, upgrade, accept, agree, approve, proceed,
    continue, submit, buchen, reservieren, verlängern, investieren, bestätigen, abschließen, abonnieren, aktivieren, freigeben,
    genehmigen, akzeptieren, zustimmen, fortfahren, absenden, change to, change plan, tarif ändern, tarif wechseln`,
  ),
};

/** On the label as it is written. */
export const pricePattern = new RegExp(
  String.raw`${priceRules.price}|(?:\b(?:pro|per|im)|\/)\s?(?:monat|month|jahr|year|mo)(?!\p{L})`,
  'iu',
);
