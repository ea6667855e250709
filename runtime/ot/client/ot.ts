// The command-line client of agents and scripts. It ends with 1 when a call is refused, with 2 when it is misused.

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { text as readAll } from 'node:stream/consumers';
import { parseArgs } from 'node:util';
import { exportInParts } from '../../../common/chats/export-in-parts.ts';
import { eachField } from '../../../common/columns.ts';
import { errorText } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { asNumber, asObject, asObjects, asText, tryParseJson } from '../../../common/json.ts';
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

const usage = `Usage:
  ot call <method> [json params | -]       any method; "ot call rpc.methods" lists them
  ot call pipe --chat <chat id>            speaks in the chat's call what comes in, and writes what it hears (16-bit PCM, 24 kHz)
  ot chats                                 the chats
  ot todos                                 the person's to-dos
  ot send [--sender <file>] <chat id> <text | ->
  ot export [--dir <folder>] [chat id …]   writes chats into plain files; all it may read when none is named
  ot sender create <chat id> --name <name> an automatic sender for scripts; prints the file that holds its token
"-" reads from standard input. Results are printed as JSON.`;

/** Without a text of its own, the usage is shown. */
class UsageError extends Error {}

interface Options extends Partial<Record<'sender' | 'name' | 'dir' | 'chat', string>> {
  rotate?: boolean;
}

interface Command {
  run(company: Company, words: string[], options: Options): Promise<unknown>;
  /** Its own option. With another one it would do something else than was meant. */
  takes?: keyof Options;
}

const commands = new Map<string, Command>([
  ['call', { run: call }],
  ['chats', { run: (company) => company.call('chats.list') }],
  ['todos', { run: (company) => company.call('todos.list') }],
  ['send', { run: send, takes: 'sender' }],
  ['export', { run: exportChats, takes: 'dir' }],
  ['sender', { run: createSender, takes: 'name' }],
  ['feedback', { run: setUpFeedback, takes: 'rotate' }],
]);

async function call(company: Company, [method, json = '{}', ...more]: string[]): Promise<unknown> {
  if (!method || more.length > 0) throw new UsageError();
  const params = tryParseJson((await textOf(json)).trim());
  if (params === undefined)
    throw new UsageError(`The params are not JSON. Quote them, as in '{"id":"1.1.5"}', or pipe them in with "-".`);
  return company.call(method, params).catch(async (error: unknown) => {
    throw errorText(error) === 'Unknown method.' ? new Error(await unknownText(company, method)) : error;
  });
}

async function unknownText(company: Company, method: string): Promise<string> {
  const family = `${method.split('.')[0]}.`;
  const { methods } = asObject(await company.call('rpc.methods', { match: family.slice(0, 100) }));
  const names = asObjects(methods).map(({ name }) => asText(name));
  const alike = names.filter((name) => name.startsWith(family));
  return alike.length > 0
    ? `Unknown method. There are ${alike.join(', ')}.`
    : 'Unknown method. "ot call rpc.methods" lists them.';
}

async function send(company: Company, [conversationId, ...words]: string[], { sender }: Options): Promise<unknown> {
  if (!conversationId || words.length === 0) throw new UsageError();
  if (!sender && !company.agentId && !process.stdin.isTTY && !process.stdout.isTTY) {
    throw new Error(
      'Without a terminal ot send posts nothing as the person. A script posts as an automatic sender: ot sender create <chat id> --name "<name>" once, then ot send --sender <that file> <chat id> -',
    );
  }
  const token = sender && readFileSync(sender, 'utf8').trim();
  if (sender !== undefined && !token) throw new Error(`The sender file holds no token: ${sender}`);
  return company.call('messages.send', { conversationId, body: (await textOf(words.join(' '))).trimEnd() }, token);
}

async function exportChats(company: Company, named: string[], { dir }: Options): Promise<unknown> {
  const ids = named.length > 0 ? named : await readableChats(company);
  if (ids.length === 0) throw new Error('There is no chat that you may read.');
  return exportInParts(ids, dir && resolve(dir), async (part) => {
    const written = asObject(await company.call('chats.export', part));
    const count = (of: string) => asNumber(written[of]) ?? 0;
    return eachField({
      dir: asText(written.dir),
      chats: count('chats'),
      messages: count('messages'),
      files: count('files'),
      missing: count('missing'),
    });
  });
}

/** The archived ones too, and those in which agents work among themselves. */
async function readableChats(company: Company): Promise<string[]> {
  const chats = asObjects(await company.call('chats.list', { includeHidden: true }));
  return chats.flatMap(({ id, settings }) => (asObject(settings).system ? [] : asText(id)));
}

/** The token is never printed: it would stand in the journal of the agent that ran the command. */
async function createSender(company: Company, [verb, conversationId]: string[], { name }: Options): Promise<unknown> {
  if (verb !== 'create' || !conversationId || !name) throw new UsageError();
  const folder = join(company.dataDir, 'senders');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const { memberId, token } = asObject(
    await company.call('chats.connectExternal', { conversationId, name, sendOnly: true }),
  );
  const file = resolve(folder, `${newId('sender')}.token`);
  writeFileSync(file, `${token}\n`, { mode: 0o600, flag: 'wx' });
  return { memberId, file };
}

/** For the maker's own team, so the usage of everybody else leaves it out. */
async function setUpFeedback(company: Company, words: string[], { rotate }: Options): Promise<unknown> {
  const [verb, project, apiKey, keyFile, ...more] = words;
  if (verb !== 'setup' || !project || !apiKey || !keyFile || more.length > 0) {
    throw new UsageError('Usage: ot feedback setup <project id> <web API key> <service account key file> [--rotate]');
  }
  return company.call('feedback.setup', { project, apiKey, serviceAccountPath: resolve(keyFile), rotate });
}

async function textOf(word: string): Promise<string> {
  return word === '-' ? readAll(process.stdin) : word;
}

otMain().catch((error: unknown) => {
  console.error(errorText(error) || usage);
  process.exitCode = error instanceof UsageError ? 2 : 1;
});
