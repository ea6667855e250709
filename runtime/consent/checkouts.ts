import { priceRules } from '../../common/browser/price-words.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import { siteOf } from '../net/sites.ts';
import { normalizeLabel, pricePattern, terms, wholeWords } from './label-words.ts';
import { amountField, knowsWayToPay, moneySigns, showsWayToPay } from './shown-payment.ts';
import { hasFiles, hasText, pageWords, type StepFacts, shownFields } from './step-facts.ts';

// A checkout is one question: the person's yes to an amount for a payee holds on its page and on those to which it leads, until
// a step has paid. Whoever goes elsewhere begins anew, and what was typed since is shown before it is paid for.

interface Bill {
  payee: string;
  /** The accounts and people that the money goes to, as they were typed. */
  receivers: string[];
  currency: string;
  total: number;
  /** The words of what is paid for; empty where the page lists nothing. */
  goods: string[];
}

interface Checkout extends Bill {
  /** Since when the page was there on which the person said yes. */
  loadedAt?: number;
  /** When they did. */
  at: number;
  /** A button was pressed that may have paid. Only a code may still confirm it, or a page follow that shows how to pay. */
  isPaid: boolean;
  /** There is something that the person has not read. */
  isTyped?: true;
}

const mostTurns = 500;
const onwards = wholeWords('continue, next, weiter, fortfahren, checkout, kasse, proceed');
/** Nothing else is said of what the button does. */
const onwardsAlone =
  /^(?:continue|next|proceed|weiter|fortfahren)(?: (?:to|zur?) (?:(?:order )?review|summary|übersicht|zusammenfassung))?$/u;
/** The step in which it is ordered, among those of the checkout. */
const reviewStep = /(?<!\p{L})payment\W{1,9}(?:\d\W{1,3})?review(?!\p{L})/iu;
const reviews = /(?<!\p{L})review(?!\p{L})/giu;
const reviewedLater =
  /(?<!\p{L})(?:(?:can|will|able to) (?:still )?(?:review|check) (?:it|your order)|before you place your order|(?:bestellung|sie) (?:im nächsten schritt|noch einmal|anschließend|danach) (?:über)?prüfen)(?!\p{L})/iu;
/** "By clicking Continue you buy it", and what renews by itself: few ask again before that begins. */
const ordersNow = new RegExp(
  `(?<!\\p{L})(?:continu(?:e|ing)|next|proceed(?:ing)?|clicking|weiter|fortfahren)\\W{1,3}(?:to|and|you|we|i|um|und|sie|du|wird|bestell\\p{L}*|kauf\\p{L}*)(?!\\p{L})[^.!?]{0,80}?` +
    `(?:(?:place|complete|submit|confirm) (?:your|the|this|my) (?:order|purchase|payment)|(?<!\\p{L})(?:pay|buy|purchase|subscribe|sie|du)(?!\\p{L})|charged?(?!\\p{L})|start (?:your|the|my) (?:trial|plan|membership|subscription)|(?:abzuschließen|aufzugeben|bestellen|bestellst|kaufen|kaufst|zahlen|zahlst|belastet|abgebucht|pflichtig)(?!\\p{L}))` +
    `|(?<!\\p{L})(?:then|danach|anschließend) (?:only |nur )?[\\d.,]{0,9}(?:${priceRules.price})`,
  'iu',
);
const receiverField = /(?<!\p{L})(?:iban|konto|account|empfänger|recipient|payee|beneficiary|to|an)(?!\p{L})/iu;
const amounts = new RegExp(
  `(?<before>${priceRules.currency})\\s?(?<one>\\d[\\d.,'’ ]*)|(?<other>\\d[\\d.,'’ ]*?)(?:[.,]-)?\\s?(?<after>${priceRules.currency})`,
  'giu',
);
const signs: Record<string, string> = { '€': 'eur', euro: 'eur', $: 'usd', '£': 'gbp', '¥': 'jpy', zł: 'pln' };

/** By the gate that was asked, and the turn. */
const open = new WeakMap<object, Map<string, Checkout>>();

/** Whether an earlier yes of this turn was for this payment too. */
export function isInCheckout(gate: object, runId: string, facts: StepFacts): boolean {
  const known = open.get(gate)?.get(runId);
  const bill = known && billOf(facts);
  if (!bill) return false;
  const { loadedAt = known.at } = facts;
  return (
    (loadedAt === known.loadedAt || loadedAt >= known.at) &&
    (!known.isTyped || leadsOn(facts)) &&
    bill.payee === known.payee &&
    // What is typed has none.
    (!bill.currency || !known.currency || bill.currency === known.currency) &&
    bill.total <= known.total &&
    bill.receivers.every((one) => known.receivers.includes(one)) &&
    (known.goods.length === 0 || bill.goods.length === 0 || bill.goods.some((word) => known.goods.includes(word))) &&
    (!known.isPaid || facts.code !== undefined || (leadsOn(facts) && !moneySigns(facts).means))
  );
}

/** The person said yes to this step, or did so earlier. */
export function noteCheckout(gate: object, runId: string, facts: StepFacts): void {
  const turns = open.get(gate) ?? new Map<string, Checkout>();
  const known = isInCheckout(gate, runId, facts) ? turns.get(runId) : undefined;
  const bill = known ?? billOf(facts);
  turns.delete(runId);
  const page = known ?? { loadedAt: facts.loadedAt, at: Date.now() };
  if (bill) turns.set(runId, { ...bill, ...page, isPaid: (known?.isPaid ?? false) || !leadsOn(facts) });
  keepNewest(turns, mostTurns);
  open.set(gate, turns);
}

/** Something was typed: the last press shows it. */
export function noteTyping(gate: object, runId: string): void {
  const known = open.get(gate)?.get(runId);
  if (known) known.isTyped = true;
}

/** The agent goes to an address by itself. */
export function endCheckout(gate: object, runId: string): void {
  open.get(gate)?.delete(runId);
}

export function isWayOut({ role, name = '' }: StepFacts): boolean {
  return role === 'link' && !onwards.test(normalizeLabel(name));
}

/**
 * It goes on to a page where somebody may pay, and can't have paid itself. A card that is typed goes along with "Continue": a
 * page that would misuse it has it by then. One that the shop knows could be charged by any press, so there the page has to
 * name the step in which it is ordered.
 */
export function goesOnUnpaid(facts: StepFacts): boolean {
  const said = `${facts.name} ${facts.shown ?? ''} ${facts.defaultSubmitName ?? ''}`;
  const label = wholeLabel(said);
  const orders = terms.pay.test(label) || terms.order.test(label) || pricePattern.test(said);
  if (!leadsOn(facts) || orders || hasText(facts) || hasFiles(facts)) return false;
  if (!showsWayToPay(facts)) return true;
  const words = pageWords(facts);
  return saysOnwardsAlone(facts) && !ordersNow.test(words) && (!knowsWayToPay(facts) || ordersLater(words));
}

/** A page called "Review" may be the last one, and its button then orders. */
function ordersLater(words: string): boolean {
  return reviewedLater.test(words) || (reviewStep.test(words) && words.match(reviews)?.length === 1);
}

/** "Continue" leads to the next page of a checkout. */
function leadsOn({ name = '', shown = '', code, defaultSubmitName, action }: StepFacts): boolean {
  if (code === 'own' && action !== 'press') return true;
  const label = normalizeLabel(action.endsWith('click') ? `${name} ${shown}` : (defaultSubmitName ?? name));
  return terms.navigate.test(label) || onwards.test(label);
}

function saysOnwardsAlone({ name = '', shown = name, action, defaultSubmitName = name }: StepFacts): boolean {
  const labels = action.endsWith('click') ? [name, shown] : [defaultSubmitName];
  return labels.every((label) => onwardsAlone.test(wholeLabel(label)));
}

/** With what stands in brackets: "Continue (and buy)". */
function wholeLabel(label: string): string {
  return normalizeLabel(label.replace(/[()]/g, ' '));
}

/** Nothing where no total can be told. */
function billOf(facts: StepFacts): Bill | undefined {
  const { seller, where, url = '', address = '', name = '', cart = [], around = '' } = facts;
  const fields = shownFields(facts);
  const total = new RegExp(`${priceRules.total}[^\\d€$£¥]{0,40}`, 'iu');
  const sums = cart.filter((line) => total.test(line));
  const said = pageWords(facts)
    .split(new RegExp(`(?=${priceRules.total})`, 'iu'))
    .filter((part) => total.test(part));
  const typed = fields.filter(({ label, value }) => amountField.test(label) && /\d/.test(value));
  const found =
    [
      sums.flatMap(amountsIn),
      said.flatMap((part) => amountsIn(part).slice(0, 1)),
      typed.map(({ value }) => ({ currency: '', value: numberOf(value) })),
      [name, ...cart, around].flatMap(amountsIn),
    ].find((one) => one.length > 0) ?? [];
  const highest = found.reduce((most, one) => (one.value > most.value ? one : most), { currency: '', value: 0 });
  if (highest.value <= 0) return undefined;
  const isArticle = (line: string) => !new RegExp(priceRules.sums, 'iu').test(line);
  return {
    payee: seller ?? where ?? siteOf(url || address),
    receivers: fields.flatMap(({ label, value }) =>
      receiverField.test(label) ? [value.replace(/\s/g, '').toLowerCase()] : [],
    ),
    currency: highest.currency,
    total: highest.value,
    goods: cart.filter(isArticle).flatMap((line) => line.toLowerCase().match(/\p{L}{4,}/gu) ?? []),
  };
}

function amountsIn(text: string): { currency: string; value: number }[] {
  return [...text.matchAll(amounts)].map(({ groups = {} }) => {
    const sign = (groups.before ?? groups.after ?? '').toLowerCase();
    return { currency: signs[sign] ?? sign, value: numberOf(groups.one ?? groups.other ?? '') };
  });
}

/** "1.234,56", "1,234.56", "1 234" and "4.99" alike. */
function numberOf(text: string): number {
  const [, whole = '', cents = ''] =
    /^(.*?)(?:[.,](\d{1,2}))?$/.exec(text.replace(/[^\d.,]/g, '').replace(/[.,]+$/, '')) ?? [];
  return Number(`${whole.replace(/\D/g, '') || 0}.${cents || 0}`);
}
