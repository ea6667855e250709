import { join } from 'node:path';
import { calledBy } from '../../../common/chats/mentions.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import { defaultAgentName } from '../../../common/org/default-agent-name.ts';
import { isAgentPaused } from '../../../common/org/is-agent-paused.ts';
import { type AgentNode, agentTree, managersAbove } from '../../../common/org/reporting-chain.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { AgentTemplate } from '../../../common/records/agent-template.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { nameKey } from '../../../common/text/name-text.ts';
import { guarded } from '../../../machine/log/log.ts';
import { clearNextModelUnless } from '../../models/next-model.ts';
import { awaitingNumbering } from '../../numbers/awaiting-numbering.ts';
import { ensureUserNumber } from '../../numbers/ensure-user-number.ts';
import type { AgentTexts, Writer } from '../../prompts/agent-core/others-text.ts';
import type { Services } from '../../services.ts';
import { giveBackReminders } from '../../tasks/schedules/hand-on-reminders.ts';
import { giveBackToRestored } from '../../tasks/work/giving/archived-owner.ts';
import { keepValues } from '../../tools/pipeline/keep-values.ts';
import { commOnlyRefusal } from '../../visibility/comm-only-refusal.ts';
import { hasOwnersSay } from '../../visibility/partner.ts';
import { nameMax } from '../fields/field-checks.ts';
import { peoplesNames } from '../people/person-names.ts';
import { SpacesService } from '../spaces/spaces-service.ts';
import { seeToOwn, seeToShared } from '../taken-away/what-follows.ts';
import { recordsAfterArchiving, restoredAgent, returningReports } from './agent-archiving.ts';
import { type AgentChanges, applyAgentEdit, editedInstructions } from './agent-edit.ts';
import { AgentStore } from './agent-store.ts';
import { readTemplates } from './agent-templates.ts';
import { createFaceTask } from './face-task.ts';
import { createAgentRecord, type NewAgent, roleSection } from './new-agent.ts';

const maxActiveAgents = 300;
const maxNameNumber = 999;

/** The one door to the company's agents and spaces. */
export class AgentsService {
  readonly spaces: SpacesService;
  readonly #store: AgentStore;
  #templates?: AgentTemplate[];

  constructor(private readonly services: Services) {
    this.spaces = new SpacesService(services);
    this.#store = new AgentStore(services.db);
  }

  /** `includeArchived` adds the archived agents that anything refers to; with `untouched` the others as well. */
  list({ includeArchived = false, untouched = false } = {}): Agent[] {
    return includeArchived && !untouched ? this.#store.listWithArchived() : this.#store.list(includeArchived);
  }

  get(id: string): Agent | undefined {
    return this.#store.get(id);
  }

  managersOf(ids: readonly string[]): Map<string, string | undefined> {
    return this.#store.managersOf(ids);
  }

  /** The active agents that report to this one. */
  reportsOf(id: string): Agent[] {
    return this.#store.reports(id);
  }

  require(id: string): Agent {
    const agent = this.get(id);
    if (!agent) throw new OstrelError('not_found', 'This agent no longer exists.', { details: { id } });
    return agent;
  }

  requireActive(id: string): Agent {
    const agent = this.require(id);
    if (agent.archivedAt !== undefined)
      throw new OstrelError('conflict', 'This agent is archived.', { details: { id } });
    return agent;
  }

  instructions(id: string): AgentTexts {
    return this.services.agentCore.texts(id);
  }

  templates(): AgentTemplate[] {
    this.#templates ??= readTemplates(join(this.services.paths.resources, 'agents'));
    return structuredClone(this.#templates);
  }

  template(key: string): AgentTemplate | undefined {
    return this.templates().find((template) => template.key === key);
  }

  create(input: NewAgent): Agent {
    const { db, agentCore } = this.services;
    const home = input.home === undefined ? undefined : agentCore.resolveHome(input.home);
    return db.tx(() => {
      const { agent, instructions } = createAgentRecord(this.services, input);
      this.#checkDevices(undefined, agent);
      // Queued ahead of the announcements: whoever hears of the agent finds its instructions.
      agentCore.hiring(agent.id, { instructions, home });
      db.afterCommit(() => agentCore.created(agent, instructions, home));
      const hired = this.#put(agent);
      ensureUserNumber(db, agent.id, 'ai', agent.createdAt);
      db.afterCommit(() => createFaceTask(this.services, hired));
      return hired;
    });
  }

  /** `by`: the member who changes it. */
  update(id: string, changes: AgentChanges, by = humanId): Agent {
    const { db, kv, clock, agentCore } = this.services;
    const before = this.require(id);
    const agent = { ...applyAgentEdit(this.services, before, changes, by), updatedAt: clock.now() };
    this.#checkDevices(before, agent);
    const instructions = editedInstructions(changes);
    return db.tx(() => {
      const saved = this.#put(agent);
      const { pin } = agent.modelPolicy;
      if (pin !== before.modelPolicy.pin) clearNextModelUnless(kv, id, pin);
      if (isAgentPaused(saved) && !isAgentPaused(before)) {
        seeToShared(this.services, 'agentsWork', { agentId: id });
        seeToOwn(this.services, 'agentsWork', { agentId: id });
      }
      // Last, because a file cannot be rolled back.
      if (instructions !== undefined) {
        const writer = this.#writerOf(by);
        const before = this.instructions(id).readBy({ isOwner: writer !== 'others' });
        agentCore.write(id, keepValues(this.services, before, instructions, 'my instructions').text, writer);
      }
      return saved;
    });
  }

  /** `by`: the agent who does it, if one does. */
  archive(id: string, { successorId, by }: { successorId?: string; by?: string } = {}): void {
    const { db, bus } = this.services;
    const agent = this.require(id);
    if (agent.archivedAt !== undefined) return;
    if (this.list().length <= 1) throw new OstrelError('conflict', 'Keep at least one agent.');
    if (successorId === id) throw new OstrelError('bad_request', 'The successor must be another agent.');
    const successor = successorId ? this.requireActive(successorId) : undefined;
    const reports = this.#store.reports(id);
    db.tx(() => {
      for (const record of recordsAfterArchiving(this.services, agent, reports, successor)) this.#put(record);
      // A successor has the place for good.
      this.#store.keepFormerReports(id, successor ? [] : reports);
      db.afterCommit(() => bus.emit('agent.removed', { id }));
      seeToShared(this.services, 'agent', { agentId: id });
      seeToOwn(this.services, 'agent', { agentId: id, by });
    });
  }

  /** With the reports and the work that nobody has given on since. */
  restore(id: string): Agent {
    const { db, clock } = this.services;
    const agent = this.require(id);
    if (agent.archivedAt === undefined) return agent;
    this.checkRoom();
    return db.tx(() => {
      const reports = returningReports(this.services, agent, this.#store.formerReports(id));
      const restored = this.#put(restoredAgent(this.services, agent));
      for (const report of reports) this.#put({ ...report, managerId: id, updatedAt: clock.now() });
      giveBackReminders(this.services, id);
      db.afterCommit(() => giveBackToRestored(this.services, restored));
      return restored;
    });
  }

  /** Hires the first agent of a new company. */
  ensureSeed(): Agent | undefined {
    if (this.#store.count() > 0 || awaitingNumbering(this.services.db)) return undefined;
    const trade = this.template('manager') ? { template: 'manager' } : { mode: 'manager' };
    return this.create({ ...trade, name: 'Manager', role: 'Personal manager', createdBy: humanId });
  }

  tree(): AgentNode[] {
    return agentTree(this.list());
  }

  /** The active agents above one, nearest first. */
  managers(id: string): Agent[] {
    const agent = this.get(id);
    return agent ? managersAbove(agent, (managerId) => this.get(managerId)) : [];
  }

  canManage(actorId: string, agentId: string): boolean {
    if (actorId === humanId) return this.get(agentId) !== undefined;
    return this.managers(agentId).some(({ id }) => id === actorId);
  }

  #writerOf(memberId: string): Writer {
    if (!isHumanId(memberId)) return 'agent';
    return hasOwnersSay(this.services, memberId) ? 'owner' : 'others';
  }

  checkRoom(): void {
    if (this.list().length >= maxActiveAgents) {
      throw new OstrelError('conflict', `An organization can have at most ${maxActiveAgents} active agents.`);
    }
  }

  nameTaken(name: string, exceptId?: string): boolean {
    return this.#takenNames(exceptId).has(nameKey(name));
  }

  /** "Mara 2", "Mara 3", …: a long name gives way to the number. */
  uniqueName(name: string): string {
    const taken = this.#takenNames();
    for (let number = 2; number <= maxNameNumber; number++) {
      const numbered = `${firstChars(name, nameMax - ` ${number}`.length).trimEnd()} ${number}`;
      if (!taken.has(nameKey(numbered))) return numbered;
    }
    throw new OstrelError('conflict', 'Choose a different agent name.');
  }

  /** The name itself while nobody else goes by it. */
  freeName(name: string): string {
    return this.nameTaken(name) ? this.uniqueName(name) : name;
  }

  /** For a hire that comes without one; nothing when all are taken. */
  defaultName(seed: string): string | undefined {
    const taken = this.#takenNames();
    return defaultAgentName(seed, (name) => taken.has(nameKey(name)));
  }

  #takenNames(exceptId?: string): Set<string> {
    const agents = this.list().filter(({ id }) => id !== exceptId);
    const people = peoplesNames(this.services).map(({ name }) => name);
    return new Set([...agents.flatMap(calledBy), ...people].map(nameKey));
  }

  #checkDevices(before: Agent | undefined, after: Agent): void {
    const refusal = commOnlyRefusal(this.services, before, after);
    if (refusal) throw new OstrelError('conflict', refusal);
  }

  #put(agent: Agent): Agent {
    const { db, bus, log } = this.services;
    const before = this.get(agent.id);
    this.#store.save(agent);
    const saved = this.require(agent.id);
    if (before && before.role !== saved.role) {
      const follow = () => this.#nameNewRole(saved, before.role);
      db.afterCommit(() => guarded(log, 'new role not in the instructions', follow, { agentId: agent.id }));
    }
    db.afterCommit(() => bus.emit('agent.upserted', saved));
    return saved;
  }

  /** Its instructions name the role that it was hired for. */
  #nameNewRole(agent: Agent, oldRole: string): void {
    const [before = '', after = ''] = [oldRole, agent.role].map((role) =>
      roleSection(this.services, { ...agent, role }),
    );
    const text = this.instructions(agent.id).forOwnerAlone();
    const replaced = before && after ? text.replace(before, () => after) : text;
    if (replaced !== text) this.services.agentCore.write(agent.id, replaced);
  }
}
