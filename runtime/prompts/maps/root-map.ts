import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ifBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import { cleanPromptText } from '../texts/clean-prompt-text.ts';
import { renderTemplate } from '../texts/render-template.ts';

/** The README of the data folder. It promises nothing of a part, and names no skill, that this build lacks. */
export function rootMap(services: Services): string {
  const { paths, host } = services;
  const parts = {
    has_tabs: ifBuilt(services.pointers),
    has_companies: host.app.companies,
  };
  const switches = [
    ...Object.entries(parts).flatMap(([name, part]) => (part ? name : [])),
    ...readdirSync(join(paths.resources, 'skills')).map((skill) => `skill_${skill.replaceAll('-', '_')}`),
  ];
  const template = cleanPromptText(readFileSync(join(paths.resources, 'maps', 'data-folder.md'), 'utf8'));
  const values = { data: paths.data, workspace: paths.workspace };
  return renderTemplate(template, { ...values, ...Object.fromEntries(switches.map((name) => [name, 'yes'])) });
}
