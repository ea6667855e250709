import { win32 } from 'node:path';
import { envValue } from '../../../../machine/files/platform.ts';
import type { ProgramFiles } from '../../../models/programs/program-files.ts';
import type { Environment } from '../../../outside/addresses.ts';
import { McpTransportError } from '../mcp-errors.ts';

interface Launch {
  command: string;
  args: readonly string[];
}

interface WindowsPc {
  env: Environment;
  files: Pick<ProgramFiles, 'changedAt' | 'head'>;
}

const ownFolder = /%~dp0%?|%dp0%/gi;
const assignment = /^[ \t]*@?set[ \t]+"?([a-z_]\w*)=([^"\r\n]*)/gim;
/** What the command interpreter would act on. */
const unsafePath = /["%^&|<>!\r\n]/;
const safeArgument = /^[\w@./\\:=+,-]*$/;

/**
 * Windows starts no batch file without its command interpreter, which reads arguments as commands. So the program that
 * the batch file names is started in its place, and the interpreter only gets what cannot hold a command.
 */
export async function windowsProgram(given: Launch & { cwd?: string }, pc: WindowsPc): Promise<Launch> {
  const path = await findFile(given, pc);
  if (!path) return given;
  if (!/\.(cmd|bat)$/i.test(path)) return { command: path, args: given.args };
  const behind = await behindScript(path, pc);
  if (behind) return { command: behind.command, args: [...behind.args, ...given.args] };
  if (unsafePath.test(path) || !given.args.every((arg) => safeArgument.test(arg))) {
    throw new McpTransportError(
      "The app's program is a Windows script that cannot be started safely with these arguments.",
    );
  }
  const interpreter = envValue(pc.env, 'COMSPEC', 'win32') || 'cmd.exe';
  return { command: interpreter, args: ['/d', '/c', path, ...given.args] };
}

async function findFile({ command, cwd = '' }: Launch & { cwd?: string }, pc: WindowsPc): Promise<string | undefined> {
  const extensions = (envValue(pc.env, 'PATHEXT', 'win32') || '.COM;.EXE;.BAT;.CMD')
    .toLowerCase()
    .split(';')
    .map((extension) => extension.trim())
    .filter((extension) => extension.startsWith('.'));
  const isWhole = extensions.includes(win32.extname(command).toLowerCase());
  const names = isWhole ? [command] : extensions.map((extension) => command + extension);
  const isPath = /[\\/]/.test(command) || win32.isAbsolute(command);
  const folders = isPath ? [win32.isAbsolute(command) ? '' : cwd] : pathFolders(pc);
  return firstFile(
    folders.flatMap((folder) => names.map((name) => win32.join(folder, name))),
    pc,
  );
}

async function behindScript(path: string, pc: WindowsPc): Promise<Launch | undefined> {
  const script = await pc.files.head(path);
  const line = script.split(/\r?\n/).findLast((text) => text.includes('%*')) ?? '';
  const inFolder = (text: string) => text.replace(ownFolder, () => `${win32.dirname(path)}\\`);
  const variables = new Map<string, string>();
  for (const [, name = '', value = ''] of script.matchAll(assignment)) {
    if (!variables.has(name.toUpperCase())) variables.set(name.toUpperCase(), inFolder(value));
  }
  const named = Array.from(line.matchAll(/"([^"]*)"/g), ([, text = '']) =>
    win32.normalize(inFolder(text).replace(/%(\w+)%/g, (whole, name) => variables.get(name.toUpperCase()) ?? whole)),
  ).filter((text) => !text.includes('%'));

  const isNode = (text: string) => /(^|\\)node\.exe$/i.test(text);
  const target = await firstFile(
    named.filter((text) => /\.([cm]?js|exe)$/i.test(text) && !isNode(text)),
    pc,
  );
  if (!target || /\.exe$/i.test(target)) return target ? { command: target, args: [] } : undefined;
  const nodes = [...named.filter(isNode), ...pathFolders(pc).map((folder) => win32.join(folder, 'node.exe'))];
  const node = await firstFile(nodes, pc);
  return node ? { command: node, args: [target] } : undefined;
}

function pathFolders({ env }: WindowsPc): string[] {
  const folders = (envValue(env, 'PATH', 'win32') ?? '').split(';');
  return folders.map((folder) => folder.trim()).filter(Boolean);
}

async function firstFile(paths: readonly string[], { files }: WindowsPc): Promise<string | undefined> {
  for (const path of paths) if ((await files.changedAt(path)) !== undefined) return path;
  return undefined;
}
