import { attempt } from '../../common/attempt.ts';
import { asObject, asText } from '../../common/json.ts';
import type { Company, CompanyView } from '../../common/records/company.ts';
import { listCompanies } from '../../machine/companies/companies.ts';
import { fromBase64Url, sha256Hex } from '../../machine/encodings.ts';
import { deviceIdentityPlace } from '../devices/device-identity.ts';
import type { Services } from '../services.ts';
import { databaseFile } from '../storage/data-paths.ts';
import { Database } from '../storage/database.ts';
import { KvStore } from '../storage/kv-store.ts';
import { isMembersPc } from '../sync/members/companys-part.ts';
import { removedPlace } from '../work-stop/work-stop-switch.ts';

interface Standing {
  /** The key of the company that lies there. */
  company: string;
  /** This PC was removed from it. */
  isLeft: boolean;
  /** Nothing goes on there: all of it is the company's. */
  isClosed: boolean;
}

/** Where this PC holds the records of the company with that key, from before it was removed. */
export function leftCompanyOf({ host }: Pick<Services, 'host'>, companyKey: string): Company | undefined {
  return listCompanies(host.app).find((company) => {
    const standing = company.current ? undefined : standingIn(company);
    return standing?.isClosed && standing.company === companyKey;
  });
}

/** Marks those that this PC was removed from, and of these the ones that it has joined again in another folder. */
export function withLeftMarked(companies: readonly CompanyView[]): CompanyView[] {
  const standings = companies.map(standingIn);
  const living = new Set(standings.flatMap((standing) => (standing && !standing.isLeft ? standing.company : [])));
  return companies.map((company, at) => {
    const standing = standings[at];
    return standing?.isClosed ? { ...company, closed: living.has(standing.company) ? 'replaced' : 'removed' } : company;
  });
}

/** From its data file, since it may not run. */
function standingIn({ folder }: Company): Standing | undefined {
  return attempt(() => {
    const db = new Database(databaseFile({ data: folder }), { readonly: true });
    try {
      const kv = new KvStore(db);
      const company = asText(asObject(kv.get('company', 'key')).pub);
      const key = asText(asObject(kv.get(...deviceIdentityPlace)).publicKey);
      const isLeft = kv.get(...removedPlace) === sha256Hex(fromBase64Url(key));
      return company ? { company, isLeft, isClosed: isLeft && !isMembersPc(db) } : undefined;
    } finally {
      db.close();
    }
  });
}
