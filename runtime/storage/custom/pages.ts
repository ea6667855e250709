import { readdirSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { CustomPage } from '../../../common/records/custom-page.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dataEntries } from '../data-entries.ts';
import type { EventBus } from '../event-bus.ts';
import { OpenFile } from '../text-files/open-file.ts';
import type { DataFolderWatcher } from '../watcher/data-folder-watcher.ts';

const limits = { maxBytes: 8 * mebibyte };
const pageFile = /^([^./\\][^/\\]*)\.(?:html|js)$/i;
const htmlFile = /\.html$/i;
const readers = new Map<string, OpenFile<string>>();

/** Where a name has both forms, the HTML file is the page. */
export function listPages(dataDir: string): CustomPage[] {
  const folder = join(dataDir, dataEntries.pages);
  const pages = new Map<string, CustomPage>();
  for (const file of attempt(() => readdirSync(folder).sort()) ?? []) {
    const name = pageFile.exec(file)?.[1];
    if (name === undefined || (pages.has(name) && !htmlFile.test(file))) continue;
    const path = join(folder, file);
    const status = attempt(() => statSync(path));
    if (status?.isFile()) pages.set(name, { name, path, updatedAt: Math.round(status.mtimeMs) });
  }
  return [...pages.values()].sort((a, b) => a.name.localeCompare(b.name));
}

export function pageHtml(dataDir: string, name: string): string {
  const page = listPages(dataDir).find((page) => page.name === name);
  if (!page) throw new OstrelError('not_found', `There is no page "${name}" in ${join(dataDir, dataEntries.pages)}.`);
  const { value, problem } = readerOf(page.path).read();
  if (problem && !value) throw new OstrelError('not_found', `Page "${name}" cannot be read (${problem}).`);
  if (htmlFile.test(page.path)) return value;

  const title = name.replace(/[<&]/g, '');
  const script = value.replace(/<\/script/gi, '<\\/script');
  return `<!doctype html><html><head><title>${title}</title></head><body><script type="module">${script}</script></body></html>`;
}

export function watchPages(dataDir: string, root: DataFolderWatcher, bus: EventBus): void {
  const folder = join(dataDir, dataEntries.pages);
  root.register(dataEntries.pages, () => {
    const pages = listPages(dataDir);
    for (const [file, reader] of readers) {
      if (dirname(file) !== folder || pages.some(({ path }) => path === file)) continue;
      reader.close();
      readers.delete(file);
    }
    bus.emit('pages.updated', { pages });
  });
}

function readerOf(file: string): OpenFile<string> {
  const label = `${dataEntries.pages}/${basename(file)}`;
  const reader = readers.get(file) ?? new OpenFile({ file, label, limits, empty: '', parse: (value) => ({ value }) });
  readers.set(file, reader);
  return reader;
}
