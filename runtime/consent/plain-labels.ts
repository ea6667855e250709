// Labels that clearly leave, look, or only change what is shown. Where an amount is still to be paid, only those that leave are
// surely none of its buttons.

import { normalizeLabel, pricePattern, terms, wholeWords } from './label-words.ts';
import { leavesAbroad, leavesInSigns } from './pay-words-abroad.ts';

const leaves = wholeWords(
  `^(?:cancel|abbrechen|back to|zurück zu|close|schließen|not now|nicht jetzt|no thanks|nein danke|maybe later|vielleicht später|
  skip|überspringen|decline|ablehnen|reject|dismiss|remove|entfernen|delete|löschen|edit|bearbeiten|change|ändern|undo|
  discard|verwerfen|log out|sign out|abmelden|got it|verstanden|return to)`.replace(/\s*\n\s*/g, ''),
);
const leavesElsewhere = wholeWords(leavesAbroad, leavesInSigns);
/** German has the verb at the end. */
const endsLeaving =
  / (?:abbrechen|schließen|ablehnen|überspringen|entfernen|löschen|bearbeiten|ändern|verwerfen|stornieren)$/u;

const looks = wholeWords(
  `show, anzeigen, view, ansehen, hide, ausblenden, see, details, info, more, mehr, less, weniger, chevron, arrow, print, drucken,
  download, herunterladen, export, exportieren, pdf, csv, wishlist, wish list, wunschliste, merken, merkliste, save for later,
  favorite, favourite, search, suche, suchen, find, filter, filters, filtern, sort, sortieren, reset, zurücksetzen, clear, help, hilfe,
  faq, contact, kontakt, chat, menu, menü, settings, einstellungen, language, sprache, copy, kopieren, compare, vergleichen,
  cart, basket, bag, warenkorb, einkaufswagen, coupon, gutschein, voucher, promo code, address, adresse, calendar, kalender,
  photos, fotos, reviews, bewertungen, reply, antworten, forward, weiterleiten, unread, ungelesen, spam,
  cookies, quantity, menge, log in, login, sign in, anmelden,
  learn, read, lesen, balance, kontostand, notifications, what, why, how, was, wie,
  warum, (?:next|previous|last|nächste[rs]?|vorherige[rs]?|letzte[rs]?) (?:page|month|week|day|year|seite|monat|woche|tag|jahr)`,
);
/** Parts of a program, and what any window has. */
const places = new Set(
  `home, start, startseite, orders, my orders, all orders, bestellungen, meine bestellungen, alle bestellungen, invoices, rechnungen,
  receipts, belege, account, my account, konto, mein konto, profile, profil, inbox, posteingang, overview, übersicht, dashboard,
  history, verlauf, file, datei, tools, extras, window, fenster, refresh, reload, aktualisieren, neu laden, minimize, minimieren,
  maximize, maximieren, restore, navigate up, nach oben`.split(/,\s+/),
);
const leavesAlone = /^(?:back|zurück|no|nein|later|später|(?:continue|keep) shopping|weiter einkaufen)$/u;
const exact =
  /^(?:apply|anwenden|\d{1,4}|(?:\d+ )?(?:jan|feb|mär|mar|apr|ma[iy]|jun|jul|aug|sep|o[ck]t|nov|de[cz])\p{L}*(?: \d+)?)$/u;
/** A sign alone: one more, one less, on, back, away. */
const sign = /^[+\-−–×✕✖<>‹›«»…⋮⋯☰?\s]+$/u;

export function isPlainLabel(name: string): boolean {
  if (isLeavingLabel(name)) return true;
  const label = normalizeLabel(name);
  if (pricePattern.test(name) || terms.pay.test(label)) return false;
  return exact.test(label) || places.has(label) || (!terms.commit.test(label) && looks.test(label));
}

export function isLeavingLabel(name: string): boolean {
  if (sign.test(name) && name.trim()) return true;
  const label = normalizeLabel(name);
  if (pricePattern.test(name) || terms.pay.test(label)) return false;
  if (leavesAlone.test(label)) return true;
  return !terms.commit.test(label) && [leaves, endsLeaving, leavesElsewhere].some((words) => words.test(label));
}
