import type { SecretFolder } from '../../../common/records/secret.ts';

/** What the methods need of the catalog files `secrets/<route>.md`, which are not built yet. */
export interface SecretFiles {
  missing(): SecretFolder['missing'];
  notices(): SecretFolder['notices'];
}
