// The command-line client of agents and scripts. It ends with 1 when a call is refused, with 2 when it is misused.

import { parseArgs } from 'node:util';
import { errorText } from '../../../common/errors.ts';
import { commands, UsageError, usage } from './commands.ts';
import { Company } from './company.ts';
import { pipeCall } from './pipe-call.ts';

async function otMain(): Promise<void> {
  const text = { type: 'string' } as const;
  const flag = { type: 'boolean' } as const;
  const options = {
    sender: text,
    name: text,
    dir: text,
    chat: text,
    rotate: flag,
    help: { ...flag, short: 'h' },
  } as const;
  const { values, positionals } = readWords(() => parseArgs({ options, allowPositionals: true }));
  const [name = 'help', ...words] = positionals;
  if (values.help || name === 'help') return console.log(usage);
  // What it writes is sound.
  if (name === 'call' && words[0] === 'pipe' && values.chat) return pipeCall(process.env, values.chat);
  const command = commands.get(name);
  if (!command) throw new UsageError();
  const stray = Object.keys(values).find((option) => option !== command.takes);
  if (stray) throw new UsageError(`ot ${name} takes no --${stray}.`);
  console.log(JSON.stringify((await command.run(new Company(process.env), words, values)) ?? null, null, 2));
}

function readWords<Words>(read: () => Words): Words {
  try {
    return read();
  } catch (error) {
    throw new UsageError(errorText(error));
  }
}

otMain().catch((error: unknown) => {
  console.error(errorText(error) || usage);
  process.exitCode = error instanceof UsageError ? 2 : 1;
});
