import { rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import { meantBy, severalText } from '../../../common/named.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Mode } from '../../../common/records/mode.ts';
import type { OpenedSkill, SkillInfo } from '../../../common/records/skill.ts';
import { type UnseenText, unseenAmong } from '../../security/gate/whose-files.ts';
import type { Services } from '../../services.ts';
import type { SkillInput } from './save-skill.ts';
import { saveSkill } from './save-skill.ts';
import { readSkillFile, SkillCopies } from './skill-copies.ts';
import { skillFileIn } from './skill-file.ts';
import { hasLinkBelow } from './skill-paths.ts';

const maxIndexed = 30;

const byName = (a: SkillInfo, b: SkillInfo) => a.name.localeCompare(b.name);

/** Finds the skills on disk, decides which copy of a name an agent sees, and writes them. */
export class SkillRegistry {
  readonly #copies: SkillCopies;

  constructor(private readonly services: Services) {
    this.#copies = new SkillCopies(services);
  }

  /** One copy for each name: the one that the agent sees, or the company when no agent is given. */
  list(agentId?: string): SkillInfo[] {
    return [...this.visible(agentId).values()].sort(byName);
  }

  every(): SkillInfo[] {
    return this.#copies.all().toSorted(byName);
  }

  /** An agent's own copy wins, then its managers' from the nearest up, then one of nobody, then anybody else's. */
  visible(agentId?: string): Map<string, SkillInfo> {
    const chain = agentId === undefined ? [] : this.chainOf(agentId);
    const rankOf = ({ ownerAgentId: owner }: SkillInfo) =>
      owner === undefined ? chain.length : chain.includes(owner) ? chain.indexOf(owner) : chain.length + 1;
    const chosen = new Map<string, SkillInfo>();
    for (const copy of agentId === undefined ? this.#copies.all() : this.#seen()) {
      const rival = chosen.get(copy.name);
      if (!rival || rankOf(copy) < rankOf(rival)) chosen.set(copy.name, copy);
    }
    return chosen;
  }

  chainOf(agentId: string): string[] {
    return [agentId, ...(attempt(() => this.services.agents.managers(agentId)) ?? []).map(({ id }) => id)];
  }

  get(name: string, agentId?: string): OpenedSkill | undefined {
    return withBody(this.visible(agentId).get(name));
  }

  open(id: string): OpenedSkill {
    this.#copies.drop();
    const info = this.#copies.all().find((copy) => copy.id === id);
    const skill = info && !hasLinkBelow(dirname(dirname(info.path)), skillFileIn(info.path)) && withBody(info);
    if (!skill) throw new OstrelError('not_found', 'This skill is missing or its location changed.');
    return skill;
  }

  /** What an agent may be offered. Its main skills are listed apart. */
  routed({ id }: Pick<Agent, 'id'>): SkillInfo[] {
    const chain = this.chainOf(id);
    return this.list(id).filter(
      ({ ownerAgentId: owner, main }) => owner === undefined || (chain.includes(owner) && !(main && owner === id)),
    );
  }

  /** The skills that the agent's prompt lists in this mode. */
  indexFor(agent: Agent, mode: Mode): SkillInfo[] {
    const named = new Set([...mode.skills, ...agent.skills]);
    const candidates = this.routed(agent).filter((skill) => named.has(skill.name) || fitsMode(skill, mode));
    const classOf = ({ name, modes, source }: SkillInfo) => {
      if (named.has(name)) return 0;
      if (candidates.length <= maxIndexed || modes.includes(mode.key)) return 1;
      return source === 'agent' ? 2 : 3;
    };
    return candidates.toSorted((a, b) => classOf(a) - classOf(b)).slice(0, maxIndexed);
  }

  /** The skills in the agent's own folder. */
  mainFor({ id }: Pick<Agent, 'id'>): SkillInfo[] {
    return this.#seen()
      .filter(({ main, ownerAgentId }) => main && ownerAgentId === id)
      .sort(byName);
  }

  /** The files of skills that others wrote: no agent is given them before the owner has read them. */
  unseen(): UnseenText[] {
    return unseenAmong(
      this.services,
      this.#copies.all().map(({ path }) => skillFileIn(path)),
    );
  }

  #seen(): SkillInfo[] {
    const unseen = new Set(this.unseen().map(({ path }) => path));
    return this.#copies.all().filter(({ path }) => !unseen.has(skillFileIn(path)));
  }

  /** The skills that are loaded into every turn of this agent in this mode. */
  alwaysFor(agent: Agent, mode: Mode): SkillInfo[] {
    return this.routed(agent).filter((skill) => skill.always && fitsMode(skill, mode));
  }

  save(input: SkillInput): SkillInfo {
    this.invalidate();
    return this.reread(saveSkill(this.services, input), input.ownerAgentId);
  }

  /** `said` is its name, or the id of one copy. A shipped or imported copy beside the person's own stays. */
  remove(said: string): void {
    this.invalidate();
    const copies = this.#copies.all();
    const meant = meantBy(
      said,
      copies.filter(({ readOnly }) => !readOnly),
      ({ name }) => name,
    );
    if (meant.is === 'several') {
      throwBadRequest(
        severalText(
          said,
          meant.things.map(({ id, path }) => ({ id, name: path })),
        ),
      );
    }
    if (meant.is === 'none') {
      if (!copies.some(({ id, name }) => id === said || name === said)) throwNotFound('Skill', { name: said });
      throwBadRequest(
        `Skill '${said}' is built in or imported from another tool's folder; change a copy in <workspace>/skills instead.`,
      );
    }
    rmSync(meant.thing.path, { recursive: true, force: true });
    this.#copies.drop();
  }

  /** The next read looks at the skill files again, or they may be seconds old: for a decision that rests on them. */
  invalidate(): void {
    this.#copies.invalidate();
  }

  reread(name: string, agentId?: string): SkillInfo {
    this.#copies.drop();
    const skill = this.visible(agentId).get(name);
    if (!skill) throw new OstrelError('internal', 'Skill was written but could not be read back.');
    return skill;
  }
}

/** A skill as an agent is shown it. */
export function skillText({ info, body }: OpenedSkill): string {
  return `# Skill: ${info.name}\n(folder: ${info.path})\n\n${body}`;
}

function fitsMode({ modes }: SkillInfo, { key }: Mode): boolean {
  return modes.length === 0 || modes.includes(key);
}

function withBody(info: SkillInfo | undefined): OpenedSkill | undefined {
  const file = info && readSkillFile(info.path);
  return info && typeof file === 'object' ? { info, body: file.body } : undefined;
}
