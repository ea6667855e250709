import { priceRules } from '../../common/browser/price-words.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import { withoutEnd } from '../../common/text/without-end.ts';
import { siteOf } from '../net/sites.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import { money, normalizeLabel, terms } from './label-words.ts';
import { pageWords, type StepFacts, type StepVerdict, shownFields } from './step-facts.ts';
import { amountField, paymentSight } from './way-to-pay.ts';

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
const receiverField = /(?<!\p{L})(?:iban|konto|account|empfänger|recipient|payee|beneficiary|to|an)(?!\p{L})/iu;
const amounts = new RegExp(
  `(?<before>${priceRules.currency})\\s?(?<one>\\d[\\d.,'’ ]*)|(?<other>\\d[\\d.,'’ ]*?)(?:[.,]-)?\\s?(?<after>${priceRules.currency})`,
  'giu',
);
const signs: Record<string, string> = { '€': 'eur', euro: 'eur', $: 'usd', '£': 'gbp', '¥': 'jpy', zł: 'pln' };

/** By the gate that was asked, and the turn. */
const open = new WeakMap<object, Map<string, Checkout>>();
/** Where an agent came to a payment last, by the gate: the person may have pressed it, and a new turn goes on from there. */
const paid = new WeakMap<object, Map<string, string>>();

type Turn = Pick<ToolContext, 'services' | 'agent' | 'runId'>;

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
    (!known.isPaid || facts.code !== undefined || (leadsOn(facts) && paymentSight(facts) !== 'shown'))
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

/** After a step that may have paid, the site knows a way to, whatever its next pages show. */
export function notePaid({ services, agent }: Turn, facts: StepFacts, { unsure }: StepVerdict): void {
  if (!facts.isPaidThere && (leadsOn(facts) || (unsure && paymentSight(facts) !== 'shown'))) return;
  const places = paid.get(services.security) ?? new Map<string, string>();
  paid.set(services.security, places.set(agent.id, payeeOf(facts)));
}

export function isPaidThere({ services, agent }: Turn, facts: StepFacts): boolean {
  return paid.get(services.security)?.get(agent.id) === payeeOf(facts);
}

/** Whatever opens an address for an agent calls it: one yes to pay holds for one checkout. */
export function endCheckout({ services, agent, runId }: Turn): void {
  open.get(services.security)?.delete(runId);
  paid.get(services.security)?.delete(agent.id);
}

export function isWayOut({ role, name = '' }: StepFacts): boolean {
  return role === 'link' && !money.leadsOn.test(normalizeLabel(name));
}

/** "Continue" leads to the next page of a checkout. */
function leadsOn({ name = '', shown = '', code, defaultSubmitName, action }: StepFacts): boolean {
  if (code === 'own' && action !== 'press') return true;
  const label = normalizeLabel(action.endsWith('click') ? `${name} ${shown}` : (defaultSubmitName ?? name));
  return terms.navigate.test(label) || money.leadsOn.test(label);
}

/** Nothing where no total can be told. */
function billOf(facts: StepFacts): Bill | undefined {
  const { name = '', cart = [], around = '' } = facts;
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
    payee: payeeOf(facts),
    receivers: fields.flatMap(({ label, value }) =>
      receiverField.test(label) ? [value.replace(/\s/g, '').toLowerCase()] : [],
    ),
    currency: highest.currency,
    total: highest.value,
    goods: cart.filter(isArticle).flatMap((line) => line.toLowerCase().match(/\p{L}{4,}/gu) ?? []),
  };
}

function payeeOf({ seller, where, url = '', address = '' }: StepFacts): string {
  return seller ?? where ?? siteOf(url || address);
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
    /^(.*?)(?:[.,](\d{1,2}))?$/.exec(withoutEnd(text.replace(/[^\d.,]/g, ''), /[.,]/)) ?? [];
  return Number(`${whole.replace(/\D/g, '') || 0}.${cents || 0}`);
}
