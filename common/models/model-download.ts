export type ModelDownload = {
  /** Which of the runtime's outside addresses the path lies under. */
  site: 'speechModels' | 'modelHub';
  path: string;
  sha256: string;
  bytes: number;
} & ({ format: 'tar.bz2'; folder: string } | { format: 'file'; file?: string });

export function modelArchive(base: string, name: string, sha256: string, bytes: number): ModelDownload {
  return { site: 'speechModels', path: `${base}/${name}.tar.bz2`, sha256, bytes, format: 'tar.bz2', folder: name };
}

export function downloadMb({ download }: { download: ModelDownload }): number {
  return Math.round(download.bytes / 1e6);
}
