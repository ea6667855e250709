import type { Page } from 'playwright-core';
import { attempt } from '../../../common/attempt.ts';
import type { AgreedElement, ElementFacts } from '../../../common/browser/element-facts.ts';
import { OstrelError } from '../../../common/errors.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { stepFingerprint } from '../../security/step-fingerprint.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { readElement } from '../reading/read-element.ts';
import type { BrowserStep } from '../steps/browser-step.ts';
import {
  type CommitCapability,
  classifyStep,
  clickActions,
  commitCapability,
  pressKind,
  type StepVerdict,
} from './classify-step.ts';

interface CommitStep extends Pick<BrowserStep, 'action' | 'key' | 'value' | 'secretId'> {
  /** The agent says that it sends, pays, books or signs in. */
  submit?: boolean;
}

const verbs: Record<CommitCapability, string> = {
  message: 'send a message',
  publish: 'publish a post',
  money: 'pay or order',
};

/** Only these can send what a page holds. */
export function mayCommit({ action, key = '', value = '', secretId }: CommitStep): boolean {
  if (clickActions.includes(action)) return true;
  // The driver presses the key of each letter, and a stored secret may have blanks.
  if (action === 'type') return /[\r\n ]/.test(value) || secretId !== undefined;
  return action === 'press' && pressKind(key) !== undefined;
}

/** False when the agent may send, publish and pay without asking: then nothing needs to be read. */
export function commitChecksOn({ services, agent, runId }: ToolContext): boolean {
  const capabilities = Object.keys(verbs) as CommitCapability[];
  const verdicts = attempt(() =>
    capabilities.map((capability) => services.security.check({ agentId: agent.id, runId, capability })),
  );
  return !verdicts?.every((verdict) => verdict === 'open');
}

/**
 * Asks for a step that would send, publish or pay; throws the refusal. What it gives must still be the element when the
 * step runs.
 */
export async function approveStep(
  context: ToolContext,
  step: CommitStep,
  readTarget: () => Promise<ElementFacts | null>,
  asks = '',
): Promise<AgreedElement | undefined> {
  if (!mayCommit(step) && !asks) return undefined;
  const facts = await readTarget();
  const { role = '', name = '', url = '', textHash = '', preview = '' } = facts ?? {};
  // What it types goes out with what stands there.
  const typed = step.action === 'type' ? (step.value ?? '') : '';
  const singleLine = !/[\r\n]/.test(typed);
  const verdict = classifyStep({ ...facts, action: step.action, key: step.key, singleLine, asks }, step.submit);
  const capability = commitCapability(verdict, url);
  const { services, agent, conversationId: chatId, taskId, runId, signal } = context;
  if (!capability || services.security.check({ agentId: agent.id, runId, capability }) === 'open') return undefined;

  const host = tryParseUrl(url)?.hostname ?? '';
  const fingerprint = stepFingerprint('browser.commit', {
    host,
    kind: verdict.kind,
    role,
    name,
    text: textHash + typed + asks,
  });
  const shown = (part: string) => firstChars(oneLine(services.secrets.redact(part)), 120);
  const text = [preview, typed].filter(Boolean).map(shown).join(' · ');
  const answer = await services.security.gate({
    agentId: agent.id,
    agentName: agent.name,
    capability,
    summary: summaryOf(step, verdict, capability, host, name, text),
    fingerprint: `${fingerprint}:${capability}`,
    chatId,
    taskId,
    runId,
    signal,
  });
  if (!answer.ok) throw new OstrelError('forbidden', answer.text);
  return { role, name };
}

/** Before each step in an agent's own browser. `submits` has what the agent says of each. */
export function commitCheck(context: ToolContext, submits: readonly (boolean | undefined)[]) {
  if (!commitChecksOn(context)) return undefined;
  const { services, agent } = context;
  return async (index: number, step: BrowserStep, page: Page, timeoutMs: number) => {
    const { session } = await services.browsers.tabOf(agent.id);
    const readTarget = async () => {
      const facts = await readElement(page, step, timeoutMs);
      // The agent reads the question too, when it is refused.
      await services.browsers.refreshHidden(session, page);
      return facts && { ...facts, preview: session.hidden.redact(facts.preview, page.url()) };
    };
    return approveStep(context, { ...step, submit: submits[index] }, readTarget, session.questions.allowed);
  };
}

function summaryOf(
  { action, key }: CommitStep,
  { kind, reason }: StepVerdict,
  capability: CommitCapability,
  host: string,
  name: string,
  preview: string,
): string {
  const what = [action.replaceAll('_', ' '), action === 'press' && key, name && `"${firstChars(name, 60)}"`];
  const text = preview && ` – text: "${preview}"`;
  const effect = `${kind === 'unclear' ? 'may' : 'would'} ${verbs[capability]}`;
  return `Browser on ${host || 'a page'}: ${what.filter(Boolean).join(' ')} ${effect} (${reason})${text}`;
}
