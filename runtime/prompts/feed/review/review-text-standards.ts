import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { isPlainObject, trimmed } from '../../../../common/json.ts';
import { type AgentRole, agentRole } from '../../../../common/org/agent-role.ts';
import { splitHowIWork } from '../../../../common/org/instruction-sections.ts';
import { topManager } from '../../../../common/org/top-manager.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import {
  type SecurityTextName,
  securityTextNames,
  securityTextPath,
  teamVariantTopics,
} from '../../../../common/security/security-topics.ts';
import { securitySettings } from '../../../../common/settings/section-readers.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { readTextFile } from '../../../../machine/files/read-text-file.ts';
import { writeFileAtomic } from '../../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { stripStandardComment } from '../../../org/agents/compose-instructions.ts';
import { ownAgents } from '../../../org/agents/own-agents.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { ownersWords } from '../../../visibility/whose-words.ts';
import { cleanPromptText } from '../../texts/clean-prompt-text.ts';
import { lineChanges } from '../../texts/line-changes.ts';
import {
  agentPromptNames,
  type PromptName,
  type PromptVariant,
  promptCopyLimits,
  promptFileName,
  promptNames,
} from '../../texts/prompt-names.ts';
import type { StandardText } from '../text-feed-store.ts';

const newStandardAuthor = {
  kind: 'other',
  name: 'A new Tamsel standard (the copy said what the old one said)',
} as const;

const namespace = 'prompt-defaults';
const teamStandardPath = 'prompts/standard.md';

const reviewedTexts: readonly ReviewedText[] = [
  ...promptNames.flatMap((name) =>
    name === 'language' ? [promptText(name), promptText(name, 'english')] : promptText(name),
  ),
  ...securityTextNames.flatMap((name) =>
    teamVariantTopics.includes(name.topic) ? [securityText(name), securityText(name, 'team')] : securityText(name),
  ),
];

const maxChangeChars = 8000;

/**
 * Looks for standards that changed since the company last saw them. A copy that only repeated the old standard
 * follows the new one; whoever changed a copy is woken to decide, and the copy is left alone.
 */
export function reviewTextStandards(services: Services): void {
  const { db, log, promptTexts } = services;
  portSplitStandards(services);
  // One commit for all: the first start stores some forty texts.
  db.tx(() => {
    for (const reviewed of reviewedTexts) {
      guarded(log, 'text standard not reviewed', () => db.tx(() => review(services, reviewed)), {
        text: reviewed.path,
      });
    }
  });
  promptTexts.invalidate();
}

/** Nothing reads a company's copies of the two former team standards any more: the lead folds them into the one. */
function portSplitStandards(services: Services): void {
  for (const name of ['standard-agent', 'standard-manager']) {
    guarded(services.log, 'old standard copy not ported', () => port(services, name), { text: name });
  }
}

function port(services: Services, name: string): void {
  const { paths, promptTexts, wakes, rootWatcher } = services;
  const file = join(paths.data, dataEntries.prompts, `${name}.md`);
  const text = readOwnCopy(file);
  const lead = text && reviewingLead(services);
  if (!lead) return;
  const copy = saveReferenceCopy(services, `${name}-before-one-standard`, text);
  wakes.wake({
    agentId: lead.id,
    wokenBy: ownersWords,
    reason: 'review',
    coalesceKey: `prompt-update:${name}:one-standard`,
    origin: { source: `system-prompt:${name}`, label: 'System prompt update: one standard' },
    note: [
      `The team's two standard texts (one for those who lead, one for everyone else) became one: prompts/standard.md, with parts only for those who lead. My team had its own version of ${name}; I kept it at ${copy}.`,
      `I compare it with the new standard. Where ours said something on purpose, I write our own ${promptTexts.companyFile('standard')} – the new standard with those lines changed (the skill system-prompt shows how); where it only said what the old standard said, I leave it.`,
    ].join('\n'),
  });
  // Last: a crash before this line repeats the step, and the wake joins the one that waits.
  rmSync(file);
  rootWatcher.wrote(file);
}

/** Who decides on the company's texts; nobody while that agent works on another PC, whose runtime asks it. */
function reviewingLead(services: Services): Agent | undefined {
  const agents = ownAgents(services);
  const lead = topManager(agents) ?? agents.find(({ managerId }) => !managerId) ?? agents[0];
  return lead && !services.pcs.agentElsewhere(lead.id) ? lead : undefined;
}

function review(services: Services, reviewed: ReviewedText): void {
  const { path } = reviewed;
  const standard = services.texts.standard(path);
  const text = cleanPromptText(standard?.text ?? '');
  if (!standard || !text) return;
  const stored = storedStandard(services, path);
  if (stored?.text === text && !stored.pendingFrom) return;

  if (stored || path === teamStandardPath) {
    const agents = services.agents.list();
    const known = (agent: Agent) => stored?.text ?? storedSplitStandard(services, agentRole(agent, agents));
    tellAgentsWithOwnCopy(services, reviewed, { ...standard, text }, known);
  }
  storeStandard(services, path, stored ? reviewCompanyCopy(services, reviewed, stored, text) : { text });
}

/** What the company last saw of a standard text. */
interface StoredStandard {
  text: string;
  /** The hash of the new standard that the lead was asked to review. */
  offered?: string;
  /** The older standard that the company's copy is based on, while nobody could be asked. */
  pendingFrom?: string;
}

/** Older versions stored a prompt text under its bare name. */
function storedStandard({ kv }: Services, path: string): StoredStandard | undefined {
  const bareName = /^prompts\/(.+)\.md$/.exec(path)?.[1];
  return readStored(kv.get(namespace, path) ?? (bareName && kv.get(namespace, bareName)));
}

function readStored(value: unknown): StoredStandard | undefined {
  if (!isPlainObject(value) || typeof value.text !== 'string') return undefined;
  const [offered, pendingFrom] = [value.offered, value.pendingFrom].map((each) => trimmed(each) || undefined);
  return { text: cleanPromptText(value.text), offered, pendingFrom };
}

/** Older versions had one team standard for those who lead and one for everyone else. */
function storedSplitStandard({ kv }: Services, role: AgentRole): string | undefined {
  return readStored(kv.get(namespace, role === 'manager' ? 'standard-manager' : 'standard-agent'))?.text;
}

/** Wakes each agent whose own copy hides the change of a standard from it. `before` gives the standard it knew. */
function tellAgentsWithOwnCopy(
  services: Services,
  reviewed: ReviewedText,
  current: StandardText,
  before: (agent: Agent) => string | undefined,
): void {
  if (!reviewed.agentsKeepCopies) return;
  const { path, label } = reviewed;
  const source = current.from === 'feed' ? ", from Tamsel's text feed" : '';
  for (const agent of services.agents.list()) {
    const old = before(agent);
    if (!old || old === current.text || services.pcs.agentElsewhere(agent.id)) continue;
    const copy = attempt(() => ownCopy(services, agent, reviewed));
    if (!copy?.text || [current.text, splitHowIWork(current.text).how].includes(copy.text)) continue;
    services.wakes.wake({
      agentId: agent.id,
      wokenBy: ownersWords,
      reason: 'review',
      coalesceKey: `standard-update:${agent.id}:${path}:${sha256Hex(current.text)}`,
      origin: { source: `system-prompt:${label}`, label: `Standard update: ${label}` },
      note: [
        `The standard of one of my texts changed (${path}${source}). I have my own copy at ${copy.place}, which stands instead of it, so the change does not reach me by itself.`,
        ...standardChangeLines(services, label, old, current.text),
        'I decide what serves my work: take the new standard (I remove my copy, so the standard stands again), take the changed lines into my copy while keeping what is mine, or keep my copy as it is. Placeholders like {{user_name}} stay placeholders in my copy. I make the change directly and note my decision in a line.',
      ].join('\n'),
    });
  }
}

function ownCopy({ agentCore }: Services, agent: Agent, { path, copy }: ReviewedText): { text: string; place: string } {
  const how =
    path === teamStandardPath &&
    splitHowIWork(cleanPromptText(stripStandardComment(agentCore.texts(agent.id).forOwnerAlone()))).how;
  if (how) return { text: how, place: 'the top of my SYSTEM.md (my own "# How I work")' };
  const file = join(agentCore.folder(agent.id), copy);
  return { text: readOwnCopy(file), place: file };
}

function storeStandard({ kv, clock }: Services, path: string, standard: StoredStandard): void {
  kv.set(namespace, path, standard, clock.now());
}

/** Gives what there is to remember of the standard from now on. */
function reviewCompanyCopy(
  services: Services,
  reviewed: ReviewedText,
  stored: StoredStandard,
  text: string,
): StoredStandard {
  const { offered, pendingFrom: base = stored.text } = stored;
  const file = join(services.paths.data, reviewed.copy);
  const own = readOwnCopy(file);
  if (!own || own === text) return { text, offered };
  if (own === base) {
    const { security } = reviewed;
    if (security) services.securityTexts.save(security.mode, security.topic, null, newStandardAuthor);
    else writeFileAtomic(file, `${text}\n`, services.rootWatcher);
    return { text, offered };
  }
  const hash = sha256Hex(text);
  if (base === text || offered === hash) return { text, offered };
  return offerToLead(services, reviewed, base, text) ? { text, offered: hash } : { text, offered, pendingFrom: base };
}

/** Asks the lead what to take of a new standard for a text that the team changed. Says whether anybody was asked. */
function offerToLead(services: Services, reviewed: ReviewedText, base: string, current: string): boolean {
  const { paths, settings, wakes } = services;
  const { path, label, copy, security } = reviewed;
  const lead = reviewingLead(services);
  if (!lead) return false;
  const isThePersons = security && [security.mode, securitySettings(settings.get()).mode].includes('secure');
  wakes.wake({
    agentId: lead.id,
    wokenBy: ownersWords,
    reason: 'review',
    coalesceKey: `prompt-update:${path}:${sha256Hex(current)}`,
    origin: { source: `system-prompt:${label}`, label: `System prompt update: ${label}` },
    note: [
      `Tamsel has a new standard for a text my team changed: ${path}. Our own version at ${join(paths.data, copy)} has been kept unchanged.`,
      ...standardChangeLines(services, label, base, current),
      isThePersons
        ? "This is a Secure-mode agreement and the person's to change: I tell them in one line what changed and whether I would take it, and they decide in Settings › Security."
        : 'I decide for the team: take the new standard (I remove our copy, so the standard stands again), take the useful changed lines into our copy while keeping the agreements in it, or keep it. I make the useful change directly and briefly record my decision.',
      'tools.find / tools.call find any tools I need.',
    ].join('\n'),
  });
  return true;
}

/** A standard text of which the company, and maybe an agent, can have a copy. */
interface ReviewedText {
  /** Of the standard, in the resources folder. */
  path: string;
  label: string;
  /** Of a copy, below the data folder or an agent's folder. Variants share the copy of their text. */
  copy: string;
  agentsKeepCopies: boolean;
  security?: SecurityTextName;
}

function promptText(name: PromptName, variant?: PromptVariant): ReviewedText {
  return {
    path: `prompts/${promptFileName(name, variant)}`,
    label: variant ? `${name}.${variant}` : name,
    copy: `prompts/${promptFileName(name)}`,
    agentsKeepCopies: agentPromptNames.includes(name),
  };
}

function securityText(security: SecurityTextName, variant?: 'team'): ReviewedText {
  const { mode, topic } = security;
  return {
    path: securityTextPath(mode, topic, variant),
    label: `security-${mode}-${topic}${variant ? `.${variant}` : ''}`,
    copy: securityTextPath(mode, topic),
    agentsKeepCopies: mode === 'trust',
    security,
  };
}

/** A company's or an agent's copy in the form that standards are compared in; empty when there is none. */
function readOwnCopy(file: string): string {
  const result = readTextFile(file, promptCopyLimits);
  if (result.kind === 'problem') throw new Error(`Own text is ${result.problem}.`);
  return result.kind === 'ok' ? cleanPromptText(result.text) : '';
}

/** Keeps a whole text where an agent can read it, and gives the path. The same text gives the same file. */
function saveReferenceCopy({ paths, rootWatcher }: Services, label: string, text: string): string {
  const name = `${label.replace(/[^a-z0-9.-]+/gi, '-')}-${sha256Hex(text)}.md`;
  const file = join(paths.data, dataEntries.prompts, 'updates', name);
  if (!existsSync(file)) writeFileAtomic(file, `${text}\n`, rootWatcher);
  return file;
}

/** Shows an agent how a standard changed. */
function standardChangeLines(services: Services, label: string, before: string, now: string): string[] {
  const changes = lineChanges(before, now);
  const readsAsLines = changes && changes.join('\n').length <= maxChangeChars;
  return [
    ...(readsAsLines
      ? ['What changed in the standard (was / now):', ...changes]
      : ['More changed than reads as lines.']),
    `The whole standard before: ${saveReferenceCopy(services, label, before)}`,
    `And now: ${saveReferenceCopy(services, label, now)}`,
  ];
}
