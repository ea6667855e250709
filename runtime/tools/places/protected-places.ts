import { tmpdir } from 'node:os';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { companyIds } from '../../../machine/companies/companies.ts';
import { pathsOf } from '../../../machine/files/platform.ts';
import { resolveRealPath } from '../../../machine/files/real-path.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';
import { browserProfileDirs } from './browser-profiles.ts';

export interface ProtectedPlace {
  dir: string;
  what: string;
}

interface OpenPlace extends ProtectedPlace {
  /** Its whole contents may go in one step. */
  bulk?: boolean;
  /** Copies of data may be made, and thrown away, there. */
  copy?: boolean;
}

export interface ProtectedPlaces {
  platform: NodeJS.Platform;
  /** Neither they, nor what holds them, nor anything inside may be deleted. */
  kept: ProtectedPlace[];
  /** What lies inside may go entry by entry; the folder stays. */
  open: OpenPlace[];
  browsers: ProtectedPlace[];
  copyOk: string[];
  /** Folders that may themselves be reached through a link. */
  linkedOk: string[];
}

interface PlaceFacts {
  platform: NodeJS.Platform;
  home: string;
  env: Environment;
  data: string;
  accounts: string;
  workspace: string;
  /** The company's scratch folder. */
  temp: string;
  /** The system's temporary folder. */
  tmp: string;
  companies?: { dir: string; first: string; ids: string[] };
  app?: Pick<AppFacts, 'packaged' | 'executable' | 'resourcesDir'>;
}

export function protectedPlaces(facts: PlaceFacts): ProtectedPlaces {
  const { platform, home, env, data, accounts, workspace, temp, tmp, companies, app } = facts;
  const { join, dirname } = pathsOf(platform);
  const place = (dir: string | undefined, what: string, more?: Partial<OpenPlace>) =>
    dir ? [{ dir, what, ...more }] : [];
  const installed = app?.packaged ? app : undefined;
  const browsers = browserProfileDirs(platform, home, env).flatMap(({ dir, browser }) =>
    place(dir, `the person's ${browser} profile data`),
  );
  const kept = [
    ...place(data, "this company's data folder"),
    ...place(companies?.first, "the first company's data folder"),
    ...place(companies?.dir, "the folder of this PC's other companies and their plan logins"),
    ...place(accounts, "this PC's plan logins"),
    ...place(
      installed && dirname(installed.executable).replace(/(?<=\.app)\/Contents\/MacOS$/, ''),
      "the app's installation",
    ),
    ...place(installed?.resourcesDir, "the app's resources"),
    ...browsers,
  ];
  const [scratch, work] = [{ bulk: true, copy: true }, { copy: true }];
  const open = [
    ...place(companies && join(companies.first, 'tmp'), "the first company's scratch folder", scratch),
    ...(companies?.ids ?? []).flatMap((id) => [
      ...place(companies && join(companies.dir, id, 'workspace'), `the workspace of company ${id}`, work),
      ...place(companies && join(companies.dir, id, 'tmp'), `the scratch folder of company ${id}`, scratch),
    ]),
    ...place(workspace, "this company's workspace", work),
    ...place(temp, "this company's scratch folder", scratch),
    ...place(join(home, 'Ostrel'), "the first company's workspace", work),
    ...place(home, "the person's home folder"),
  ];
  const copyOk = [tmp, ...open.filter(({ copy }) => copy).map(({ dir }) => dir)];
  return { platform, kept, open, browsers, copyOk, linkedOk: [home, tmp, workspace, data] };
}

/** Made for each call, so that a new company or folder counts at once. */
export function protectedPlacesOf({ paths, host, outside }: Services): ProtectedPlaces {
  const { companies, dataDir } = host.app;
  const ids = companies
    ? companyIds(companies.dir).filter((id) => !dataDir.endsWith(pathsOf(process.platform).sep + id))
    : [];
  return protectedPlaces({
    ...paths,
    ...outside,
    platform: process.platform,
    tmp: tmpdir(),
    companies: companies && { ...companies, ids },
    app: host.app,
  });
}

/** The same places where their links lead. */
export function realPlaces(places: ProtectedPlaces): ProtectedPlaces {
  const real = <P extends ProtectedPlace>(list: P[]) =>
    list.map((place) => ({ ...place, dir: resolveRealPath(place.dir) }));
  const copyOk = places.copyOk.map((dir) => resolveRealPath(dir));
  return { ...places, kept: real(places.kept), open: real(places.open), browsers: real(places.browsers), copyOk };
}
