/**
 * The log beside a database (`-wal`) holds what was committed since it was last carried over. SQLite reads it up to the
 * first damaged place and says nothing of what stood behind: here it is noticed before the file is opened.
 */
import { closeSync, fstatSync, openSync, readSync } from 'node:fs';

const headLength = 32;
const frameHeadLength = 24;
const magic = 0x377f0682;

type Sums = [number, number];

function addTo([first, second]: Sums, bytes: DataView, length: number, isLittle: boolean): Sums {
  for (let at = 0; at < length; at += 8) {
    first = (first + bytes.getUint32(at, isLittle) + second) >>> 0;
    second = (second + bytes.getUint32(at + 4, isLittle) + first) >>> 0;
  }
  return [first, second];
}

const holds = (bytes: DataView, at: number, [first, second]: Sums): boolean =>
  bytes.getUint32(at) === first && bytes.getUint32(at + 4) === second;

/** Whether a committed transaction can no longer be read. A last one that a crash has cut off was never committed. */
export function isLogDamaged(path: string): boolean {
  let file: number;
  try {
    file = openSync(path, 'r');
  } catch {
    return false;
  }
  try {
    return findDamage(file, fstatSync(file).size);
  } finally {
    closeSync(file);
  }
}

function findDamage(file: number, size: number): boolean {
  if (size < headLength + frameHeadLength) return false;
  const read = (at: number, length: number): DataView => {
    const bytes = new DataView(new ArrayBuffer(length));
    readSync(file, bytes, 0, length, at);
    return bytes;
  };
  const head = read(0, headLength);
  const isLittle = head.getUint32(0) === magic;
  let sums = addTo([0, 0], head, 24, isLittle);
  if ((head.getUint32(0) & ~1) !== magic || !holds(head, 24, sums)) {
    // After a loss of power a new log may consist of zeros.
    return read(headLength, frameHeadLength).getUint32(0) !== 0;
  }
  const pageSize = head.getUint32(8);
  const salts: Sums = [head.getUint32(16), head.getUint32(20)];
  let isWhole = true;
  let lostCommits = 0;
  for (let at = headLength; at + frameHeadLength + pageSize <= size; at += frameHeadLength + pageSize) {
    const frame = read(at, frameHeadLength + (isWhole ? pageSize : 0));
    // Frames of the round before follow.
    if (!holds(frame, 8, salts)) {
      isWhole = false;
      continue;
    }
    if (isWhole) {
      sums = addTo(
        addTo(sums, frame, 8, isLittle),
        new DataView(frame.buffer, frameHeadLength),
        pageSize,
        isLittle,
      );
      isWhole = holds(frame, 16, sums);
    }
    if (!isWhole && frame.getUint32(4) !== 0) lostCommits += 1;
  }
  // Each commit is on the disk before the next begins: only the last can have been cut off.
  return lostCommits > 1;
}
