// What the label of a button says of money. It is a hint: beside a way to pay, what no list knows is asked about.
import { alternatives, normalizeLabel, pricePattern, wholeWords } from './label-words.ts';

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
  approve, genehmigen, reserve, reservieren, verbindlich reservieren, book, place bid, bid, bieten, mieten, rent, top up, aufladen`;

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
  `show, anzeigen, view, ansehen, hide, ausblenden, see, details, info, more, mehr, less, weniger, chevron, arrow, print, drucken,
  download, herunterladen, export, exportieren, pdf, csv, wishlist, wish list, wunschliste, merken, merkliste, save for later,
  favorite, favourite, search, suche, suchen, find, filter, filters, filtern, sort, sortieren, reset, zurücksetzen, clear, help, hilfe,
  faq, contact, kontakt, chat, menu, menü, settings, einstellungen, language, sprache, copy, kopieren, compare, vergleichen,
  cart, basket, bag, warenkorb, einkaufswagen, coupon, gutschein, voucher, promo code, address, adresse, calendar, kalender,
  photos, fotos, reviews, bewertungen, reply, antworten, forward, weiterleiten, unread, ungelesen, spam,
  cookies, quantity, menge, log in, login, sign in, anmelden,
  learn, read, lesen, balance, kontostand, notifications, what, why, how, was, wie,
  warum, (?:next|previous|last|nächste[rs]?|vorherige[rs]?|letzte[rs]?) (?:page|month|week|day|year|seite|monat|woche|tag|jahr),
  archive, archivieren, snooze, attach, anhängen, insert, einfügen, bold, fett, italic, kursiv, underline, format, font, emoji,
  signature, signatur, preview, vorschau, draft, entwurf, mute, translate, übersetzen`,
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
