/** A file of the data folder's `pages`, which the app shows as a page of its own. */
export interface CustomPage {
  name: string;
  path: string;
  updatedAt: number;
}
