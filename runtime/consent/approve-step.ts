import { basename } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { attempt } from '../../common/attempt.ts';
import type { FilledField } from '../../common/browser/element-facts.ts';
import { priceRules } from '../../common/browser/price-words.ts';
import { type WebStepAction, webSteps } from '../../common/browser/web-steps.ts';
import { OstrelError } from '../../common/errors.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import { resolveRealPath } from '../../machine/files/real-path.ts';
import { type NamedFacts, Yes } from '../security/gate/yes.ts';
import { stateOfPath } from '../security/requests/run-places.ts';
import { stepFingerprint } from '../security/step-fingerprint.ts';
import type { Services } from '../services.ts';
import type { ToolContext } from '../tools/tool-context.ts';
import { isOutsider } from '../visibility/colleague-ids.ts';
import { colleagueView } from '../visibility/colleague-turn.ts';
import { endCheckout, isInCheckout, isPaidThere, isWayOut, noteCheckout, notePaid, noteTyping } from './checkouts.ts';
import { replacesChoice } from './classify-press.ts';
import { classifyStep, commitCapability } from './classify-step.ts';
import { normalizeLabel } from './label-words.ts';
import { notePayingLink } from './paying-links.ts';
import {
  type CommitCapability,
  commitCapabilities,
  type OutOfSight,
  type StepFacts,
  type StepVerdict,
  shownFields,
} from './step-facts.ts';
import { entersText, pressKind } from './step-kinds.ts';
import { showsAmount } from './way-to-pay.ts';

const shownFacts = [
  'where',
  'window',
  'role',
  'name',
  'shown',
  'address',
  'nearbyText',
  'fields',
  'pageFields',
  'unseen',
] as const;
const billFacts = ['cart', 'unseenCart'] as const;

const verbs: Record<CommitCapability, string> = {
  message: 'send a message',
  publish: 'publish a post',
  money: 'pay or order',
};

const amounts = new RegExp(
  String.raw`(?:${priceRules.currency})\s?\d[\d.,]*|\d[\d.,]*-?\s?(?:${priceRules.currency})`,
  'giu',
);

const receiverLabel =
  /^(?:(?:mail |send |senden )?(?:to|an)|b?cc|kopie|blindkopie|recipients?|empfänger(?:in|innen)?|phone(?: number)?|telefon(?:nummer)?)$/u;
const senderLabel = /^(?:from|von|sender|absender(?:in)?|reply to|antwort an|account|konto)(?!\p{L})/u;
/** One or more, with or without the names that belong to them. */
const addresses = /^(?:[^@\n]*[^\s@<,;]+@[^\s@>,;]+\.\p{L}{2,}>?[\s,;]*)+$/u;
const longestList = 2000;

/** A step on a page, in a window or on a phone. */
export interface CommitStep {
  /** Named as the steps of a browser are. */
  action: WebStepAction;
  /** Written as a browser's driver takes it. */
  key?: string;
  value?: string;
  values?: string[];
  /** Whole paths. */
  files?: string[];
  /** The agent says that it sends, pays, books or signs in. */
  submit?: boolean;
}

export interface StepReading {
  /** What the step acts on; nothing when there is nothing. */
  target(): Promise<Omit<StepFacts, 'action'> | null>;
  /** Read once the step turns out to be one that the person is asked about: they have to know all that it sends. */
  outOfSight?(): Promise<OutOfSight>;
  /** A text of the page without what stands in its secret fields: the agent reads the question too, when it is refused. */
  shown(text: string): string;
  /** What the page asks in a window of its own, and gets a yes to. */
  asks: string;
  /** To the call that takes the step, where its question named the text or the element. */
  call?: Yes;
  /** Whether the site was used elsewhere since then, so that the page may show an old basket. */
  isOutdated(since: number): boolean;
  /** The person has said yes to the whole call, and read all that it enters. */
  isRead?: boolean;
  /** Who had the page before the agent, besides the owner: what is sent from there is asked about in every mode. */
  before?: string;
}

const outdatedText =
  'Another tab of mine used this site since this page was loaded, so what it says of the basket and the amount may be old. Nothing was done. I reload the page, read it, and take the step again.';
/** How long a press waits for what its page still loads, where that may say what is to be paid. */
const patienceMs = 4000;
const lookMs = 200;

/** Only these can send what a page holds. Filling a field with a text sends nothing, or every site would ask at each letter. */
function mayCommit({ action, key = '', value }: CommitStep): boolean {
  // Some pages take a code as soon as it is whole.
  if (action === 'fill') return !value || /^(?=.*\d)[\w -]{1,12}$/.test(value);
  if (action === 'press') return pressKind(key) !== undefined;
  return webSteps[action].commits === 'yes';
}

/** False when the agent may send, publish and pay without asking: then nothing needs to be read. */
export function commitChecksOn({ services, agent, runId }: Pick<ToolContext, 'services' | 'agent' | 'runId'>): boolean {
  return !commitsFreely(services, agent.id, runId);
}

/** Whether sending, publishing and paying are open; without an agent, as far as the settings say. */
export function commitsFreely({ security }: Pick<Services, 'security'>, agentId = '', runId?: string): boolean {
  const verdicts = attempt(() =>
    commitCapabilities.map((capability) => security.check({ agentId, capability, runId })),
  );
  return verdicts?.every((verdict) => verdict === 'open') === true;
}

/**
 * Asks for a step that would send, publish or pay; throws the refusal. What the yes names must still be so when the step
 * runs.
 */
export async function approveStep(
  context: ToolContext,
  step: CommitStep,
  { target, outOfSight, shown, asks, call, isOutdated, isRead, before }: StepReading,
): Promise<Yes> {
  const free = Yes.to(context.agent.id);
  const { services, agent, conversationId: chatId, taskId, runId, signal } = context;
  const enters = step.action === 'fill' || (step.action === 'type' ? /\S/.test(step.value ?? '') : entersText(step));
  if (!mayCommit(step) && !asks) {
    if (enters) noteTyping(services.security, runId);
    else if (webSteps[step.action].by === 'address') endCheckout(context);
    return free;
  }
  if (!before && !commitChecksOn(context)) return free;
  const eachTime = before === undefined ? undefined : true;
  // What it types goes out with what stands there.
  const typed = step.action === 'type' ? (step.value ?? '') : '';
  // Where paying needs no question, a letter that is sent beside a bill still may.
  const paysFreely = services.security.check({ agentId: agent.id, capability: 'money', runId, eachTime }) === 'open';
  const look = async (frames?: StepFacts['frames']) => {
    const found = await target();
    const judged: StepFacts = {
      ...found,
      ...(frames && { frames }),
      action: step.action,
      key: step.key,
      singleLine: !/[\r\n]/.test(typed),
      typedElsewhere: /\t(.*)/s.exec(typed)?.[1],
      asks,
      chosen: step.values ?? (step.action === 'select' ? [step.value ?? ''] : []),
      files: step.files?.map((path) => basename(path)),
      careful: found?.careful || before !== undefined || isCareful(context),
      paysFreely,
    };
    judged.isPaidThere ??= isPaidThere(context, judged);
    return { facts: judged, verdict: classifyStep(judged, step.submit) };
  };
  const lookWhole = async () => {
    const until = performance.now() + patienceMs;
    let seen = await look();
    while (seen.verdict.unread && performance.now() < until) {
      await setTimeout(lookMs, undefined, { signal });
      seen = await look();
    }
    return seen;
  };
  const judge = async ({ facts: inSight, verdict }: Awaited<ReturnType<typeof look>>) => {
    const capability = commitCapability(verdict, inSight.url);
    const facts = capability ? { ...inSight, ...(await outOfSight?.()) } : inSight;
    const isOld = capability === 'money' && isOutdated(facts.loadedAt ?? 0);
    const fingerprint = capability && fingerprintOf(facts, verdict, capability, step);
    return fingerprint && { facts, verdict, capability, isOld, fingerprint };
  };

  const seen = await lookWhole();
  // A code only confirms.
  if ((enters && seen.facts.code !== 'own') || replacesChoice(seen.facts)) noteTyping(services.security, runId);
  const judged = await judge(seen);
  const unsure = judged ? judged.verdict.unsure : undefined;
  const level =
    judged && services.security.check({ agentId: agent.id, capability: judged.capability, runId, eachTime, unsure });
  if (!judged && isWayOut(seen.facts)) endCheckout(context);
  if (!judged || level === 'open') return free;
  const { facts, verdict, capability, isOld, fingerprint } = judged;
  if (capability !== 'money' && !asks && wasShown(context, call)) return free;
  if (isOld) throw new OstrelError('conflict', outdatedText);
  const agreed = agreedFacts(facts, capability);
  const pays = capability === 'money';
  if (isRead && !pays) return free;
  if (pays) notePayingLink(services.security, facts);
  if (pays && level === 'ask' && isInCheckout(services.security, runId, facts)) {
    noteCheckout(services.security, runId, facts);
    notePaid(context, facts, verdict);
    return Yes.to(agent.id, agreed);
  }
  const answer = await services.security.gate({
    agentId: agent.id,
    agentName: agent.name,
    capability,
    eachTime,
    unsure,
    about: before && `${before} used this page before ${agent.name}, and may have changed what stands there.`,
    summary: shown(questionSummary(facts, verdict, capability)),
    wish: shown(stepWish(facts, verdict, capability)),
    given: shown(questionText(facts, capability, typed)),
    fingerprint,
    names: agreed,
    async readAgain() {
      // A frame that loads only now takes nothing from a yes that was given without it.
      const now = await look(verdict.unread && facts.frames)
        .then(judge)
        .catch(() => undefined);
      const isSame = now && !now.isOld && JSON.stringify(agreedFacts(now.facts, capability)) === JSON.stringify(agreed);
      return isSame ? now.fingerprint : undefined;
    },
    chatId,
    taskId,
    runId,
    signal,
  });
  // What the agent may not press, the person may press themselves.
  if (pays) notePaid(context, facts, verdict);
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
  if (pays) noteCheckout(services.security, runId, facts);
  return answer.yes;
}

/** In a turn for somebody outside, the question about a call names all that it does. */
function wasShown({ services, runId }: ToolContext, call: Yes | undefined): boolean {
  return call?.named !== undefined && colleagueView(services, runId)?.standing.some(isOutsider) === true;
}

/** In Secure mode, here or where the step began, and in a turn for others than the owner, the unknown counts as sending. */
export function isCareful({ services, agent, runId }: ToolContext): boolean {
  const isSecure = services.security.check({ agentId: agent.id, runId, capability: 'money' }) === 'closed';
  return isSecure || colleagueView(services, runId) !== undefined;
}

/** The same step has it again when it is taken later, in a page that was loaded anew. */
function fingerprintOf(
  facts: StepFacts,
  { kind }: StepVerdict,
  capability: CommitCapability,
  { action, value, values, files = [] }: Pick<CommitStep, 'action' | 'value' | 'values' | 'files'>,
): string {
  const entered = action === 'type' || action === 'select' ? [value, values] : [];
  const handedOver = files.map((path) => stateOfPath(resolveRealPath(path)));
  const { role = '', name = '', shown, nearbyText, asks, cart, unseenCart = [] } = facts;
  const text = JSON.stringify([
    shownFields(facts),
    facts.unseen,
    entered,
    asks,
    handedOver,
    capability === 'money' && cart && [...cart, ...unseenCart],
  ]);
  const place = [placeOfStep(facts), nearbyText, shown];
  return `${stepFingerprint('browser.commit', { place, kind, role, name, text })}:${capability}`;
}

/** What the person read, and where it stood. */
function agreedFacts(facts: StepFacts, capability: CommitCapability): NamedFacts {
  const named = capability === 'money' ? [...shownFacts, ...billFacts] : shownFacts;
  return Object.fromEntries(named.map((fact) => [fact, facts[fact]]));
}

// What a person reads before a step that sends, publishes or pays.

/** In one line: what is done where, and what it comes to. */
function questionSummary(facts: StepFacts, verdict: StepVerdict, capability: CommitCapability): string {
  const { where, url = '' } = facts;
  const place = where ?? `Browser on ${tryParseUrl(url)?.hostname || 'a page'}`;
  const isPlain = isSure(verdict) && !facts.asks;
  const effect = `${isSure(verdict) ? 'would' : 'may'} ${verbs[capability]}`;
  const total = capability === 'money' && totalOf(facts);
  const more = [total && `– ${total}`, !isPlain && `(${verdict.reason})`];
  return [`${place}:`, pressOf(facts), effect, ...more].filter(Boolean).join(' ');
}

/** The question itself, for a person who knows nothing of pages and buttons: "pay 16.50 € at shop.example". */
function stepWish(facts: StepFacts, verdict: StepVerdict, capability: CommitCapability): string {
  const { where, seller, url = '' } = facts;
  const place = seller ?? where ?? (tryParseUrl(url)?.hostname || 'a page');
  const at = where ? `in ${place}` : `at ${place}`;
  const may = `${pressOf(facts)} ${at}, which may`;
  if (facts.asks || (capability !== 'money' && !isSure(verdict)))
    return `${may} ${verbs[capability]} (${verdict.reason})`;
  const receivers = where && capability === 'message' ? receiversIn(facts).join(', ') : '';
  if (capability !== 'money') return `${verbs[capability]}${receivers && ` to ${firstChars(receivers, 200)}`} ${at}`;
  const total = totalOf(facts);
  const [amount, other] = total?.match(amounts) ?? [];
  // Which of two amounts is to be paid, the person reads for themselves.
  const known = amount && !other ? `pay ${amount.trim()}` : undefined;
  if (!isSure(verdict)) return `${may} ${known ?? verbs.money}`;
  return known ? `${known} ${at}` : `pay or order ${at}${total ? ` – ${total}` : ''}`;
}

function isSure({ kind, unsure }: StepVerdict): boolean {
  return kind !== 'unclear' && !unsure;
}

function pressOf({ action, key, name = '', shown = '', files = [] }: StepFacts): string {
  const letters = (text: string) => normalizeLabel(text).replaceAll(' ', '');
  const what = [
    action.replaceAll('_', ' '),
    action === 'press' && key,
    name && `"${firstChars(name, 60)}"`,
    !letters(name).includes(letters(shown)) && `(it shows "${firstChars(shown, 60)}")`,
    files.length > 0 && `with ${files.join(', ')}`,
  ];
  return what.filter(Boolean).join(' ');
}

function totalOf({ cart = [], unseenCart = [] }: StepFacts): string | undefined {
  return [...unseenCart, ...cart].findLast((line) => new RegExp(priceRules.total, 'iu').test(line));
}

/** The whole of what goes out, and to whom. Only our own words begin a line at its edge. */
function questionText(facts: StepFacts, capability: CommitCapability, typed: string): string {
  const {
    where,
    title,
    nearbyText,
    asks,
    files = [],
    cart = [],
    frames = [],
    unseen = [],
    unseenCart = [],
    isCut,
    isLetter,
    unread,
  } = facts;
  const surface = where ? 'screen' : 'page';
  const isMoney = capability === 'money';
  const isWhole = frames.every(({ text }) => text !== null);
  const isUnaddressed = capability === 'message' && (isLetter || unread) && receiversIn(facts).length === 0;
  const parts: [head: string, text: string | undefined][] = [
    [where ? 'Where' : 'Page', placeOfStep(facts)],
    ['Its title', title],
    ['The step', pressOf(facts)],
    ['There', isMoney ? undefined : nearbyText],
    ['The page asks', asks],
    [`To pay, as the ${surface} shows it`, isMoney ? cart.join('\n') : undefined],
    [
      'To pay',
      isMoney && !showsAmount(facts)
        ? `the ${surface} ${isWhole ? 'shows no amount here' : 'has not loaded all that may say how much'}`
        : undefined,
    ],
    ['To whom', isUnaddressed ? 'could not be read here: look at the screen itself' : undefined],
    ['To pay, out of sight', isMoney ? unseenCart.join('\n') : undefined],
    ...shownFields(facts).map(fieldPart),
    ...unseen.map(fieldPart).map(([head, text]): [string, string] => [`Out of sight, ${head}`, text]),
    ['Out of sight', isCut && 'there is more, which could not be read: look at the screen itself'],
    ['Typed now', typed.trim()],
    ['Files', files.join('\n')],
  ];
  return parts.flatMap(([head, text]) => (text ? `${head}:${indented(text)}` : [])).join('\n');
}

function fieldPart({ label, value }: FilledField): [head: string, text: string] {
  return [`In "${label || 'a field without a name'}"`, value];
}

/** Many chats say only behind the "#" who is spoken to. */
function placeOfStep({ where, url = '', address = '' }: StepFacts): string {
  return where ?? url + (tryParseUrl(address)?.hash ?? '');
}

function indented(text: string): string {
  const lines = text.split(/\r\n|[\r\n\u2028\u2029]/);
  return lines.length === 1 ? ` ${text}` : lines.map((line) => `\n  ${line}`).join('');
}

/** Whom a message goes to, as the fields around its text say. */
function receiversIn(facts: Pick<StepFacts, 'fields' | 'pageFields' | 'unseen'>): string[] {
  const named = [...shownFields(facts), ...(facts.unseen ?? [])].filter(isReceiver);
  return [...new Set(named.map(({ value }) => value.trim()))];
}

function isReceiver({ label, value, file }: FilledField): boolean {
  const name = normalizeLabel(label);
  if (file || !value.trim() || value.length > longestList || senderLabel.test(name)) return false;
  return receiverLabel.test(name) || addresses.test(value);
}
