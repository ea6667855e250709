import { existsSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { Company, CompanyFacts, CompanyView } from '../../../common/records/company.ts';
import { systemClock } from '../../../common/time/clock.ts';
import { listCompanies } from '../../../machine/companies/companies.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';
import type { Services } from '../../services.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';
import { DeviceStore } from '../../storage/devices/device-store.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { isMembersPc } from '../../sync/members/companys-part.ts';
import { deviceIdentityPlace } from '../device-identity.ts';
import { linkedPc } from '../linked-pcs.ts';
import { removedPlace } from './own-removal.ts';

interface Standing {
  /** The key of the company that lies there. */
  company: string;
  /** This PC was removed from it. */
  isLeft: boolean;
  /** Nothing goes on there: all of it is the company's. */
  isClosed: boolean;
  /** As its own runtime would tell. */
  facts: Pick<CompanyFacts, 'role' | 'linkedPcs'>;
}

/** Where this PC holds the records of the company with that key, from before it was removed. */
export function leftCompanyOf({ host }: Pick<Services, 'host'>, companyKey: string): Company | undefined {
  return listCompanies(host.app).find((company) => {
    const standing = company.current ? undefined : standingIn(company);
    return standing?.isClosed && standing.company === companyKey;
  });
}

/**
 * Whether other PCs have the company too, and this one is still among them. One whose data file cannot be read from here, an
 * older version's for example, may have some: its own runtime knows.
 */
export function mayBeLinkedElsewhere(company: Company): boolean {
  try {
    const standing = readStanding(company);
    return standing !== undefined && !standing.isLeft && standing.facts.linkedPcs?.length !== 0;
  } catch {
    return existsSync(databaseFile({ data: company.folder }));
  }
}

/**
 * Marks those that this PC was removed from, and of these the ones that it has joined again in another folder. Of one that
 * doesn't run, it says who else has it.
 */
export function withStandings(companies: readonly CompanyView[]): CompanyView[] {
  const standings = companies.map(standingIn);
  const living = new Set(standings.flatMap((standing) => (standing && !standing.isLeft ? standing.company : [])));
  return companies.map((company, at) => {
    const standing = standings[at];
    if (standing?.isClosed) return { ...company, closed: living.has(standing.company) ? 'replaced' : 'removed' };
    return standing && !standing.isLeft && company.running === false ? { ...company, ...standing.facts } : company;
  });
}

function standingIn(company: Company): Standing | undefined {
  return attempt(() => readStanding(company));
}

/** From its data file, since it may not run. */
function readStanding({ folder }: Company): Standing | undefined {
  const db = new Database(databaseFile({ data: folder }), { readonly: true });
  try {
    const kv = new KvStore(db);
    const company = asText(asObject(kv.get('company', 'key')).pub);
    const key = asText(asObject(kv.get(...deviceIdentityPlace)).publicKey);
    const isLeft = kv.get(...removedPlace) === sha256Hex(fromBase64Url(key));
    if (!company) return undefined;
    const devices = new DeviceStore(db, systemClock);
    const others = devices.list({ kinds: ['pc'] }).filter(({ self, status }) => !self && status !== 'pairing');
    const facts = {
      role: devices.hasEmployer() ? ('employee' as const) : ('owner' as const),
      linkedPcs: others.map((pc) => linkedPc(db, pc)),
    };
    return { company, isLeft, isClosed: isLeft && !isMembersPc(db), facts };
  } finally {
    db.close();
  }
}
