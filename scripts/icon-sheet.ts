import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Plugin } from 'esbuild';
import { iconNames } from '../app/ui/controls/icon-names.ts';
import { projectDir } from './folders.ts';

const phosphorDir = join(projectDir, 'node_modules', '@phosphor-icons', 'core', 'assets', 'regular');

/** Writes every icon's drawing into `icon.css`: an icon needs no request, and shows while the runtime is away. */
export const iconSheet: Plugin = {
  name: 'icon-sheet',
  setup(build) {
    build.onLoad({ filter: /[\\/]controls[\\/]icon\.css$/ }, async ({ path }) => {
      const rules = await Promise.all([readFile(path, 'utf8'), ...iconNames.map(iconRule)]);
      return { loader: 'css', contents: rules.join('\n') };
    });
  },
};

async function iconRule(name: string): Promise<string> {
  const svg = await readFile(join(phosphorDir, `${name}.svg`), 'utf8');
  return `[data-icon="${name}"] { --icon: url("data:image/svg+xml,${svg.trim().replaceAll('"', "'")}") }`;
}
