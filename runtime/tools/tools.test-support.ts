import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Services } from '../services.ts';
import type { ToolDefinition } from './tool-definition.ts';
import { reversibleEffect } from './tool-effect.ts';

/** Registers "probe.run", which takes any arguments, and gives the arguments of each time it ran. */
export function addProbe({ tools }: Services, more: Partial<ToolDefinition> = {}): unknown[] {
  const ran: unknown[] = [];
  tools.register({
    name: 'probe.run',
    description: 'A probe.',
    inputSchema: { type: 'object' },
    category: 'write_local',
    does: 'adds',
    shows: 'theirs',
    needs: {},
    reaches: 'nobody',
    describe: () => reversibleEffect('Probe'),
    ...more,
    run(args, context) {
      ran.push(args);
      return more.run ? more.run(args, context) : 'ran';
    },
  });
  return ran;
}

export function writeFiles(root: string, files: Record<string, string | Buffer>): string {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), content);
  }
  return root;
}
