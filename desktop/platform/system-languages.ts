/** What the person set for their programs, the preferred one first: "de-DE", "en". */
export function systemLanguages(env: NodeJS.ProcessEnv): string[] {
  const { LC_ALL, LC_MESSAGES, LANG, LANGUAGE = '' } = env;
  const names = [...LANGUAGE.split(':'), LC_ALL || LC_MESSAGES || LANG || ''];
  const tags = names.map((name) => name.replace(/[.@].*$/, '').replace('_', '-'));
  const known = tags.filter((tag) => /^[a-z]{2,3}(-[A-Za-z]{2,4})?$/.test(tag));
  return known.length > 0 ? [...new Set(known)] : [Intl.DateTimeFormat().resolvedOptions().locale];
}
