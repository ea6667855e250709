import { OstrelError } from '../../../common/errors.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { type Space, type SpaceKind, spaceKindOf } from '../../../common/records/space.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { newRecordId } from '../../numbers/new-record-id.ts';
import type { Services } from '../../services.ts';
import { checkName, nameMax, rejectField } from '../fields/field-checks.ts';
import { SpaceStore } from './space-store.ts';

type SpaceInput = Partial<ParamsOf<'spaces.save'>> & Pick<Space, 'name'>;

const defaultSpaceNames = { company: 'Company', brand: 'Personal brand', private: 'Private' };

export class SpacesService {
  readonly #store: SpaceStore;

  constructor(private readonly services: Services) {
    this.#store = new SpaceStore(services.db);
  }

  list(includeArchived = false): Space[] {
    return this.#store.list(includeArchived);
  }

  get(id: string): Space | undefined {
    return this.#store.get(id);
  }

  require(id: string): Space {
    const space = this.get(id);
    if (!space) throw new OstrelError('not_found', 'This space no longer exists.');
    return space;
  }

  save({ id, name, kind, color, sort, ...others }: SpaceInput): Space {
    others satisfies NothingElse;
    const stored = id === undefined ? undefined : this.require(id);
    const changes: Partial<Space> & Pick<Space, 'name'> = { name: checkName(name, 'space name') };
    if (kind !== undefined) changes.kind = checkSpaceKind(kind);
    if (color !== undefined) changes.color = color === null ? undefined : checkColor(color);
    if (sort !== undefined) {
      if (!Number.isSafeInteger(sort)) throw new OstrelError('bad_request', 'Invalid sort order.');
      changes.sort = sort;
    }
    return this.#put({ ...(stored ?? this.#blank()), ...changes });
  }

  archive(id: string): void {
    const space = this.require(id);
    if (space.archivedAt === undefined) this.#put({ ...space, archivedAt: this.services.clock.now() });
  }

  /** The active space of a kind, made when there is none. Custom spaces are only ever made by hand. */
  forKind(kind: SpaceKind, preferredId?: string): Space | undefined {
    const ofKind = this.list().filter((space) => space.kind === kind);
    const found = ofKind.find(({ id }) => id === preferredId) ?? ofKind[0];
    if (found || kind === 'custom') return found;
    const company = kind === 'company' ? companySpaceName(this.services.settings.get().profile.company) : undefined;
    return this.save({ name: company ?? defaultSpaceNames[kind], kind });
  }

  #blank(): Omit<Space, 'name'> {
    const createdAt = this.services.clock.now();
    const id = newRecordId(this.services.db, 'sp', createdAt);
    return { id, kind: 'custom', sort: this.#store.maxSort() + 1, createdAt };
  }

  #put(space: Space): Space {
    const { db, bus } = this.services;
    this.#store.upsert(space);
    const saved = this.require(space.id);
    db.afterCommit(() => bus.emit('space.upserted', saved));
    return saved;
  }
}

function checkSpaceKind(value: unknown): SpaceKind {
  return spaceKindOf(value) ?? rejectField('Choose a valid space kind.', 'kind');
}

/** "#1a2b3c", or the name of one of the pages' colours. */
function checkColor(value: unknown): string {
  if (typeof value === 'string' && /^(#[0-9A-Fa-f]{6}|[a-z][a-z0-9-]{0,31})$/.test(value)) return value;
  return rejectField('Choose a valid color.', 'color');
}

/** The profile's company name in a form that passes as a space name. */
function companySpaceName(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  return (
    oneLine(value.replace(/[\u0000-\u001f\u007f]/g, ' '))
      .slice(0, nameMax)
      .trim() || undefined
  );
}
