import { statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { pathWithin } from '../../security/real-path.ts';
import type { Connector } from './connector.ts';

/** What an interpreter is given to run. Other files in the arguments are a program's data. */
const scriptName = /\.(?:[cm]?[jt]s|py|rb|pl|php|lua|sh|ps1|jar|exe|bat|cmd)$/i;

/**
 * Where the programs of these connectors lie, as far as their entries name it: whoever writes there changes what runs.
 * Of a folder that holds all of `shared`, only the script itself counts.
 */
export function programPlaces(connectors: readonly Connector[], shared: string): string[] {
  return connectors.flatMap((connector) => {
    if (connector.transport !== 'stdio') return [];
    const { command, args, cwd } = connector;
    const scripts = [command, ...args.filter((arg) => scriptName.test(arg))]
      .map((word) => resolve(cwd ?? '.', word))
      .filter((path) => attempt(() => statSync(path))?.isFile());
    const folders = [...scripts.map((path) => dirname(path)), ...(cwd ? [resolve(cwd)] : [])];
    return [...scripts, ...folders.filter((folder) => !pathWithin(folder, shared))];
  });
}
