/** A company of this PC, with a data folder and a runtime of its own. */
export interface Company {
  /** Null for the first company, else the name of its folder. */
  id: string | null;
  /** Of one that nobody has named, its folder's name. */
  label: string;
  unnamed?: true;
  folder: string;
  /** It is the one that answers. */
  current: boolean;
}

export interface LinkedPc {
  n?: number;
  name: string;
  online: boolean;
  /** A colleague's, which has only what was shared with them. */
  isColleagues?: true;
}

/** What only a company's own runtime knows of it. */
export interface CompanyFacts {
  /** Whether it runs; only of other companies, and only when they were asked. */
  running?: boolean;
  /** The person leads it, or works in it for another firm. */
  role?: 'owner' | 'employee';
  title?: string;
  linkedPcs?: LinkedPc[];
  /** This PC was removed from it; "replaced": and has joined it again in another folder. */
  closed?: 'removed' | 'replaced';
  /** How the desktop app started it. */
  start?: string;
}

export type CompanyView = Company & CompanyFacts;

export const companyStarts = ['new', 'join'] as const;
export type CompanyStart = (typeof companyStarts)[number];

export interface OpenedCompany {
  ok: true;
  id: string | null;
}
