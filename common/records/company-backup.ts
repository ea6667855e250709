/** Photos and other stored files that lie on these PCs of the person's, and were not to be had. */
export interface BackupLacks {
  files: number;
  pcs: string[];
}

/** A backup in the company's own folder for them. */
export interface CompanyBackup {
  path: string;
  createdAt: number;
  lacks?: BackupLacks;
}

/** The last one that was made, wherever it lies. */
export interface LastBackup extends CompanyBackup {
  /** It lies in a folder of the person's choice that is gone, or whose disk isn't connected. */
  away?: true;
}

export interface BackupMade {
  path: string;
  bytes: number;
  /** The folder with the agents' files, which are not in it. */
  leftOut: string;
  lacks?: BackupLacks;
}
