import type { SettingsProblem } from './apply-settings-data.ts';

const reassurance = 'The last good values stay until the file is fixed.';

/** One line on what is wrong with settings.json: with the file as a whole, or else with its sections. */
export function settingsNotice(whole: string | undefined, problems: SettingsProblem[]): string | undefined {
  if (whole) return `${whole}. ${reassurance}`;
  const [first] = problems;
  if (!first) return undefined;
  const sections = [...new Set(problems.map(({ section }) => section))];
  const verb = sections.length > 1 ? 'were' : 'was';
  return `settings.json: ${sections.join(', ')} ${verb} not applied (${first.detail}). ${reassurance}`;
}
