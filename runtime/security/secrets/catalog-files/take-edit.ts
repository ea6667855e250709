import { isDeepStrictEqual as same } from 'node:util';
import { errorText } from '../../../../common/errors.ts';
import { findSecrets } from '../../../../common/redaction/find-secrets.ts';
import type { Services } from '../../../services.ts';
import { storeFoundSecrets } from '../capture/store-found-secrets.ts';
import { guardsPayment } from '../secret-refusal.ts';
import { freeSecretId } from '../vault/new-secret-id.ts';
import { type CatalogEntry, catalogEntries, cleanSection, maskForFile, type Section } from './catalog-entries.ts';
import type { RouteProblem } from './route-problems.ts';
import { parseRouteText } from './route-text.ts';

export type EditServices = Pick<Services, 'secrets' | 'security' | 'log'>;

interface TakenEdit {
  unvalued: CatalogEntry[];
  taken: boolean;
  problem?: RouteProblem;
}

/**
 * Takes an edited file into the vault. `written` is what the app last wrote there: what still stands as it was written
 * is no edit, and must not undo a change that the vault had meanwhile.
 */
export async function takeEdit(
  services: EditServices,
  route: string,
  text: string,
  written: ReadonlyMap<string, CatalogEntry>,
): Promise<TakenEdit> {
  const { secrets: vault } = services;
  const { sections, hasLooseText } = parseRouteText(text);
  const edit: TakenEdit = {
    unvalued: [],
    taken: await storePastedKeys(services, text),
    problem: hasLooseText ? 'invalid' : undefined,
  };
  const entries = catalogEntries(vault);
  const seen = new Set<string>();
  for (const section of withIds(
    services,
    sections.map((read) => cleanSection(vault, read)),
  )) {
    const { id } = section;
    const [entry, last] = [entries.get(id), written.get(id)];
    if (!section.name || seen.has(id) || (!entry && vault.find(id))) edit.problem = 'invalid';
    else if (entry) await takeSection(services, edit, { ...section, route }, entry, last && cleanSection(vault, last));
    else if (!last || last.missing) {
      const kind = maskForFile(vault, section.kind) || 'api_key';
      if (section.fields.length > 0) edit.problem ??= 'read-only';
      edit.unvalued.push({ ...section, kind, fields: [], route, missing: true });
    }
    seen.add(id);
  }
  return edit;
}

/** A key may not stay in the file, and masking alone would lose it. */
async function storePastedKeys(services: EditServices, text: string): Promise<boolean> {
  const found = findSecrets(services.secrets.redact(text), { apps: false });
  if (found.length === 0) return false;
  const { newIds } = await services.secrets.captures.run(() => storeFoundSecrets(services, text, found));
  return newIds.length > 0;
}

function withIds({ secrets: vault }: EditServices, sections: Section[]): Section[] {
  const inFile = new Set(sections.map(({ id }) => id.toLowerCase()));
  const isUsable = (id: string) => vault.store.hasId(id) || (/^[\w-]{1,64}$/.test(id) && maskForFile(vault, id) === id);
  return sections.map((section) => {
    if (isUsable(section.id)) return section;
    const id = freeSecretId(vault.store, (id) => inFile.has(id) || vault.store.hasId(id), section.name);
    inFile.add(id);
    return { ...section, id };
  });
}

async function takeSection(
  { secrets: vault, security, log }: EditServices,
  edit: TakenEdit,
  section: CatalogEntry,
  entry: CatalogEntry,
  last?: CatalogEntry,
): Promise<void> {
  const isEdited = (key: keyof CatalogEntry) => !same(section[key], entry[key]) && !same(section[key], last?.[key]);
  const { id } = entry;
  const moves = isEdited('route');
  // Agents can write these files, and the route is what keeps payment data from them.
  const opensPayment = moves && entry.route === 'payment' && guardsPayment(security.current());
  if (opensPayment || isEdited('kind') || isEdited('source') || isEdited('fields')) edit.problem ??= 'read-only';
  if (opensPayment || !(moves || isEdited('name') || isEdited('purpose') || isEdited('tags'))) return;

  const group = vault.store.group(id);
  const stored = group ?? vault.store.secret(id);
  if (!stored) return;
  const change = {
    id,
    kind: stored.kind,
    label: isEdited('name') ? section.name : stored.label,
    description: isEdited('purpose') ? section.purpose : undefined,
    tags: isEdited('tags') ? section.tags : undefined,
    route: moves ? section.route : entry.route,
  };
  try {
    await (group ? vault.saveGroup(change) : vault.save(change));
    edit.taken = true;
  } catch (error) {
    log.warn(moves ? 'secret file entry not moved' : 'secret file entry not taken over', {
      id,
      error: errorText(error),
    });
    edit.problem = 'invalid';
  }
}
