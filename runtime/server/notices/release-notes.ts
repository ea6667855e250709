import { compareVersions, isVersion } from '../../../common/compare-versions.ts';

/** The sections of `updates.md` that are news after `previous`, newest first; without one, only that of `version`. */
export function releaseSections(notes: string, previous: string | undefined, version: string): string[] {
  const isNews = (each: string) =>
    previous && isVersion(previous)
      ? compareVersions(each, previous) > 0 && compareVersions(each, version) <= 0
      : compareVersions(each, version) === 0;
  return notes
    .split(/^(?=## )/m)
    .map((section) => ({ version: /^## (.*)/.exec(section)?.[1] ?? '', text: section.trim() }))
    .filter((section) => isNews(section.version))
    .sort((a, b) => compareVersions(b.version, a.version))
    .map(({ text }) => text);
}
