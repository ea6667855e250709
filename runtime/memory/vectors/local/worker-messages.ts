export interface WorkerStart {
  /** The file of the ONNX Runtime library. */
  library: string;
  threads: number;
  modelFile: string;
  tokenizerFile: string;
}

export interface WorkerRequest {
  seq: number;
  text: string;
}

export type WorkerAnswer =
  { loaded: true } | { failed: string } | { seq: number; vector: Float32Array } | { seq: number; error: string };
