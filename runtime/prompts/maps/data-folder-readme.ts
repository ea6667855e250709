/** Writes the maps with which the data folder explains itself. It is not built yet. */
export interface DataFolderReadme {
  writeRoot(): Promise<void> | void;
}
