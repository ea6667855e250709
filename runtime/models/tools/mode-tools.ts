import { changedList } from '../../../common/changed-list.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { isAgentPaused } from '../../../common/org/is-agent-paused.ts';
import type { Mode } from '../../../common/records/mode.ts';
import {
  generalModeKey,
  minTiers,
  modeCategories,
  modeWorkspaces,
  qualifiedTiers,
} from '../../../common/records/mode.ts';
import type { Services } from '../../services.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { textChanges, withChanges } from '../../tools/text-changes.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { agentsFor, readerOfTurn } from '../../visibility/company-lists.ts';

const filled = (max: number) => is.text(max).schema({ minLength: 1 });

export const listModesTool = defineTool({
  name: 'modes.list',
  description: 'Lists the modes, or shows one whole with its instructions, skills and tools.',
  fields: { key: filled(64).maybe().about('One mode to show whole.') },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: ({ key }) => reversibleEffect(key ? `Read mode ${key}` : 'List modes'),
  run({ key: wanted }, { services, agent, mode, runId }) {
    const modes = services.modes.list();
    if (wanted) {
      const keys = modes.map(({ key }) => key).join(', ');
      return findMode(services, wanted) ?? errorResult(`Mode "${wanted}" not found. Modes: ${keys}.`);
    }
    const team = agentsFor(services, readerOfTurn(services, runId));
    const others = team.filter((other) => other.id !== agent.id && !isAgentPaused(other));
    return modes.map(({ key, name, description, source, overrides }) => {
      const working = key === generalModeKey ? [] : others.filter((other) => other.mode === key);
      const specialists = working.length > 0 ? working.slice(0, 3).map(({ id, name }) => ({ id, name })) : undefined;
      const current = key === mode || undefined;
      return dropUndefined({ key, name, description, source, replacesBuiltin: overrides, current, specialists });
    });
  },
});

export const saveModeTool = defineTool({
  name: 'modes.save',
  description:
    'Creates or changes a mode: instructions, skills, tools and routing for one kind of work. What is left out stays; a built-in key replaces that mode company-wide.',
  fields: {
    key: filled(64).about('lowercase-hyphen.'),
    from: filled(64).maybe().about('A mode to copy first.'),
    name: filled(60).maybe(),
    description: filled(500).maybe().about('The kind of work.'),
    instructions: textChanges.maybe().about('Its prompt section: changes in it, or for a new mode the text as new.'),
    skills: is.list(filled(64), 40).maybe().about('Further ones. Missing ones are saved and reported.'),
    tools: is.list(filled(64), 40).maybe().about('Further name patterns: "*" all, "!shell.*" leaves out.'),
    drop: is.list(filled(64), 40).maybe().about('Skills and tool patterns that it has no more.'),
    category: is.oneOf(modeCategories).maybe().about('For model routing.'),
    workspace: is.oneOf(['', ...modeWorkspaces]).maybe(),
    verifier: is.text(500).maybe().about('Rubric a finished task is checked against.'),
    minTier: is.oneOf(minTiers).maybe().about('Weakest model tier it runs on.'),
    qualifiedTier: is
      .oneOf(['', ...qualifiedTiers])
      .maybe()
      .about('Tier it is fully qualified on.'),
  },
  category: 'agents',
  does: 'changes',
  shows: 'theirs',
  needs: { gate: 'setup', byOt: ['modes.save'] },
  describe({ key: given, name, from }, { services }) {
    const key = given.trim().toLowerCase();
    const known = findMode(services, key);
    const verb = known ? (known.source === 'user' ? 'Change mode' : 'Replace the built-in mode') : 'Create mode';
    const copy = from ? ` from a copy of "${from}"` : '';
    return reversibleEffect(`${verb} "${known?.name ?? name ?? key}"${copy}`, `modes/${key}.md`);
  },
  run({ instructions, skills, tools, drop, ...args }, { services }) {
    try {
      services.modes.invalidate();
      const present = findMode(services, args.from ?? args.key);
      const text =
        instructions && withChanges(services, present?.instructions ?? '', instructions, `the mode ${args.key}`);
      const { mode, unknownSkills } = services.modes.save({
        ...args,
        instructions: text,
        skills: changedList(present?.skills ?? [], skills, drop),
        tools: changedList(present?.tools ?? [], tools, drop),
      });
      const { key, name, overrides } = mode;
      return {
        ok: true,
        key,
        name,
        ...(overrides && {
          replacesBuiltin: true,
          note: `Deleting <data>/modes/${key}.md brings the built-in mode back.`,
        }),
        ...(unknownSkills.length > 0 && {
          unknownSkills,
          hint: 'No skill has these names yet – save them with skills.save or fix the names.',
        }),
      };
    } catch (error) {
      if (error instanceof OstrelError) return errorResult(`${error.message} Nothing was saved.`);
      throw error;
    }
  },
});

/** Not `modes.get`, which answers an unknown key with the general mode. */
function findMode({ modes }: Services, key: string): Mode | undefined {
  return modes.list().find((mode) => mode.key === key.trim().toLowerCase());
}
