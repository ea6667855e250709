import { maxNesting } from '../reading/programs.ts';
import type { Dialect } from '../reading/shell-word.ts';
import { analyseCmd } from './analyse-cmd.ts';
import { analysePowerShell } from './analyse-powershell.ts';
import { analyseSh } from './analyse-sh.ts';
import type { CommandAnalysis, CommandFacts, CommandState } from './command-state.ts';
import { countEffort } from './command-too-large.ts';

const analysers = { sh: analyseSh, ps: analysePowerShell, cmd: analyseCmd };

export function shellDialect(platform: NodeJS.Platform): Dialect {
  return platform === 'win32' ? 'ps' : 'sh';
}

/** What a command would delete, search recursively and run, as far as its text tells. It guards against slips, not malice. Throws `CommandTooLarge`. */
export function analyseCommand(
  command: string,
  facts: CommandFacts,
  dialect = shellDialect(facts.platform),
): CommandAnalysis {
  const found: CommandAnalysis = { deletes: [], searches: [], runs: [], loses: [] };
  const spend = countEffort();
  const read = (text: string, as: Dialect, outer: Pick<CommandState, 'cwd' | 'variables'>, depth: number) => {
    spend(text.length + outer.variables.size);
    const state: CommandState = {
      facts,
      found,
      spend,
      cwd: outer.cwd,
      variables: new Map(outer.variables),
      nested(inner, innerDialect) {
        if (inner && depth < maxNesting) read(inner, innerDialect, state, depth + 1);
      },
    };
    analysers[as](text, state);
  };
  read(command, dialect, { cwd: facts.cwd, variables: new Map() }, 0);
  return found;
}
