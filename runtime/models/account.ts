/** What the engines need of a model account so far. The accounts service is not built yet. */
export interface Account {
  id: string;
  provider: string;
  label: string;
}
