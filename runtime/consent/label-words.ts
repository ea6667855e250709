import { priceRules } from '../../common/browser/price-words.ts';

// What the labels of buttons and fields say of the step that uses them, in English and German. It is a hint: where money or a text
// could go out, what no list knows is asked about.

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
function wholeWords(phrases: string, signs?: RegExp): RegExp {
  const words = `(?<![\\p{L}\\p{N}])(?:${alternatives(phrases)})(?![\\p{L}\\p{N}])`;
  return new RegExp(signs ? `${words}|${signs.source}` : words, 'u');
}

function wholeLabel(phrases: string): RegExp {
  return new RegExp(`^(?:${alternatives(phrases)})$`, 'u');
}

function alternatives(phrases: string): string {
  return phrases
    .split(',')
    .map((phrase) => phrase.trim())
    .join('|');
}

/** What any page has for looking around, and for how a text is written. */
const tools = `show, anzeigen, view, hide, details, more, mehr, less, weniger, search, suche, suchen, filter, sort,
  sortieren, help, hilfe, settings, einstellungen, menu, menü, cart, basket, warenkorb, einkaufswagen, address, adresse,
  log in, login, sign in, anmelden, attach, anhängen, insert, einfügen, bold, fett, italic, kursiv, underline, format, font,
  emoji, signature, signatur, preview, vorschau, draft, entwurf`;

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
    `${tools}, abbrechen, cancel, zurück, back, schließen, close, verwerfen, discard, einloggen, datei, file, files, schrift,
    link, spell, options, optionen, new window, remove, entfernen, delete, löschen, edit, bearbeiten, undo, redo, expand,
    minimize, maximize, another, andere, cc, bcc, priority, priorität, ansicht, choose, select, auswählen, change, ändern,
    source, html, plain text, contacts, kontakte, responses`,
  ),
  /** The same, unless it is the form's own button: "Add review", "Apply now", "Open ticket". */
  editOrHandIn: wholeWords('open, öffnen, add, hinzufügen, apply, anwenden'),
};

/** On the label as it is written. */
export const pricePattern = new RegExp(
  String.raw`${priceRules.price}|(?:\b(?:pro|per|im)|\/)\s?(?:monat|month|jahr|year|mo)(?!\p{L})`,
  'iu',
);

/** Elsewhere than in English and German, the words for "pay", "buy" and "order" alone: shops call the last button by one of them. */
const paysAbroad = `payer, je paie, acheter, commander, faire un don, pagar, comprar, compra, pedir ahora, donar, doar, paga, pagare,
  acquista, ordina ora, dona, betalen, betaal, kopen, koop nu, bestel, afrekenen, doneren, zapłać, płacę, kup, kupuję, zamów,
  zamawiam, zaplatit, koupit, objednat, betala, köp, beställ, betal, køb, kjøp, bestil, bestill, maksa, osta, tilaa, fizetés,
  megveszem, megrendelem, plătește, cumpără, comandă acum, öde, satın al, sipariş ver, оплатить, купить, заказать, оплатити,
  купити, замовити, πληρωμή, αγορά`;
/** Chinese, Japanese and Korean put no blanks between words. */
const paysInSigns =
  /(?:購入|注文|支払|购买|支付|付款|下单|提交订单|结算|結帳|購買|구매|결제|주문)(?!い?方法|方式|履歴|状況|内容|記録|记录|详情|내역|조회| ?수단| ?방법)/u;

const end = 'place|complete|submit|confirm|make|authori[sz]e|send|transfer|approve|finish|release';
const beenden =
  'aufgeben|abschicken|abschließen|bestätigen|ausführen|freigeben|senden|schicken|absenden|durchführen|autorisieren|tätigen';
/** They end a payment or an order. */
const lastSteps = `(?:${end}) (?:(?:your|the|this|my) )?(?:order|payment|purchase|transfer|donation|money|funds), überweisen,
  (?:bestellung|kauf|einkauf|zahlung|überweisung|spende|geld) (?:${beenden})`;
const orders = `abonnieren, subscribe, upgrade, upgraden, order(?! \\d), transfer, confirm, bestätigen, authori[sz]e, autorisieren, freigeben,
  approve, genehmigen, reserve, reservieren, verbindlich reservieren, book, (?:(?:place|confirm|submit|raise) (?:(?:a|my|your) )?)?bid, bieten,
  (?:höchst|maximal)?gebot (?:abgeben|bestätigen|erhöhen), mieten, rent, top up, aufladen`;

export const money = {
  /** As links they pay too, where a price stands beside them; "Buy" mostly leads to a page about it. */
  lastStep: wholeWords(lastSteps),
  pays: wholeWords(
    `bezahlen, zahlen, pay, kaufen, buy, purchase, bestellen, order now, spenden, donate, (?<!termin )buchen, book now, ${lastSteps},
    ${paysAbroad}`,
    paysInSigns,
  ),
  /** Beside an amount, the first of these surely order. */
  order: commandLabel(String.raw`order(?! \d), transfer`),
  orders: commandLabel(orders),
  /** With an amount and a way to pay beside them, they surely pay. */
  ends: commandLabel(`${orders}, renew, invest, complete, finish, verlängern, investieren, abschließen`),
  checkout: wholeWords('checkout, check out, zur kasse'),
  /** They begin or end something, so no other word makes the label a plain one. */
  commits: wholeWords(
    `book, reserve, renew, invest, confirm, complete, finish, subscribe, start, activate, upgrade, accept, agree, approve, proceed,
    continue, submit, buchen, reservieren, verlängern, investieren, bestätigen, abschließen, abonnieren, aktivieren, freigeben,
    genehmigen, akzeptieren, zustimmen, fortfahren, absenden, change to, change plan, tarif ändern, tarif wechseln`,
  ),
  /** They lead to the next page of a checkout. */
  leadsOn: wholeWords('continue, next, proceed, checkout, weiter, fortfahren, kasse'),
};

const leaves = new RegExp(
  `^(?:${alternatives(`cancel, abbrechen, back to, zurück zu, close, schließen, not now, nicht jetzt, no thanks, nein danke, maybe later,
  vielleicht später, skip, überspringen, decline, ablehnen, reject, dismiss, remove, entfernen, delete, löschen, edit, bearbeiten,
  change, ändern, undo, discard, verwerfen, log out, sign out, abmelden, got it, verstanden, return to`)})(?![\\p{L}\\p{N}])`,
  'u',
);
const leavesAbroad = wholeWords(
  `annuler, retour, fermer, modifier, supprimer, non merci, plus tard, cancelar, volver, cerrar, editar, modificar, eliminar, ahora no,
  voltar, fechar, alterar, remover, agora não, annulla, indietro, chiudi, modifica, rimuovi, non ora, annuleren, terug, sluiten,
  wijzigen, verwijderen, niet nu, anuluj, wstecz, wróć, zamknij, zmień, usuń, nie teraz, zrušit, zpět, zavřít, upravit, smazat,
  avbryt, tillbaka, stäng, ändra, ta bort, inte nu, annuller, tilbage, tilbake, luk, lukk, endre, fjern, ikke nu, ikke nå, peruuta,
  takaisin, sulje, muokkaa, poista, ei nyt, mégse, vissza, bezárás, módosítás, törlés, anulează, înapoi, închide, modifică, șterge,
  iptal, vazgeç, geri, kapat, düzenle, sil, отмена, отменить, назад, закрыть, изменить, удалить, не сейчас, скасувати, закрити,
  змінити, видалити, ακύρωση, πίσω, κλείσιμο`,
  /戻る|返回|取消|キャンセル|閉じる|关闭|變更|変更|修改|削除|删除|취소|뒤로|닫기|변경|삭제/u,
);
/** German has the verb at the end. */
const endsLeaving =
  / (?:abbrechen|schließen|ablehnen|überspringen|entfernen|löschen|bearbeiten|ändern|verwerfen|stornieren)$/u;
const leavesAlone = /^(?:back|zurück|no|nein|later|später|(?:continue|keep) shopping|weiter einkaufen)$/u;
/** A sign alone: one more, one less, on, back, away. */
const sign = /^[+\-−–×✕✖<>‹›«»…⋮⋯☰?\s]+$/u;

/** They only look, or change what is shown, or how a text is written and kept. */
const looks = wholeWords(
  `${tools}, ansehen, ausblenden, see, info, chevron, arrow, print, drucken, download, herunterladen, export, exportieren,
  pdf, csv, wishlist, wish list, wunschliste, merken, merkliste, save for later, favorite, favourite, find, filters,
  filtern, reset, zurücksetzen, clear, faq, contact, kontakt, chat, language, sprache, copy, kopieren, compare, vergleichen,
  bag, coupon, gutschein, voucher, promo code, calendar, kalender, photos, fotos, reviews, bewertungen, reply, antworten,
  forward, weiterleiten, unread, ungelesen, spam, cookies, quantity, menge, learn, read, lesen, balance, kontostand,
  notifications, what, why, how, was, wie, warum,
  (?:next|previous|last|nächste[rs]?|vorherige[rs]?|letzte[rs]?) (?:page|month|week|day|year|seite|monat|woche|tag|jahr),
  archive, archivieren, snooze, mute, translate, übersetzen`,
);
/** Parts of a program, and what any window has. */
const places = new Set(
  `home, startseite, orders, my orders, all orders, bestellungen, meine bestellungen, alle bestellungen, invoices, rechnungen,
  receipts, belege, account, my account, konto, mein konto, profile, profil, inbox, posteingang, overview, übersicht, dashboard,
  history, verlauf, file, datei, tools, extras, window, fenster, refresh, reload, aktualisieren, neu laden, minimize, minimieren,
  maximize, maximieren, restore, navigate up, nach oben`.split(/,\s+/),
);
const exact =
  /^(?:apply|anwenden|\d{1,4}|(?:\d+ )?(?:jan|feb|mär|mar|apr|ma[iy]|jun|jul|aug|sep|o[ck]t|nov|de[cz])\p{L}*(?: \d+)?)$/u;

/** It clearly leaves, looks, or only changes what is shown. */
export function isPlainLabel(name: string): boolean {
  if (isLeavingLabel(name)) return true;
  const label = normalizeLabel(name);
  if (pricePattern.test(name) || money.pays.test(label)) return false;
  return exact.test(label) || places.has(label) || (!money.commits.test(label) && looks.test(label));
}

/** Where an amount is still to be paid, only these are surely none of its buttons. */
export function isLeavingLabel(name: string): boolean {
  if (sign.test(name) && name.trim()) return true;
  const label = normalizeLabel(name);
  if (pricePattern.test(name) || money.pays.test(label)) return false;
  if (leavesAlone.test(label)) return true;
  return !money.commits.test(label) && [leaves, endsLeaving, leavesAbroad].some((words) => words.test(label));
}

/** The whole label, but for a number, what is ordered, and words that add nothing. */
function commandLabel(phrases: string): RegExp {
  const what = 'order|booking|reservation|subscription|plan|buchung|reservierung|abo';
  const rest = `now|jetzt|and|und|for|für|it|my|your|amount|betrag|eur|euro|usd|gbp|chf|\\d+|${what}`;
  return new RegExp(`^(?:(?:jetzt|yes|ja|${what}) )?(?:${alternatives(phrases)})(?: (?:${rest}))*$`, 'u');
}
