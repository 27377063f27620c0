const lineFeed = 10;
const carriageReturn = 13;

/**
 * Splits a stream of bytes into lines. Histories come as single lines of many megabytes, so that every byte is looked
 * at once and put together once.
 */
export function lineSplitter(onLine: (line: Buffer) => void): (chunk: Buffer) => void {
  let held: Buffer[] = [];
  return (chunk) => {
    let start = 0;
    let feed = chunk.indexOf(lineFeed);
    let carriage = chunk.indexOf(carriageReturn);
    while (feed >= 0 || carriage >= 0) {
      const end = feed < 0 || (carriage >= 0 && carriage < feed) ? carriage : feed;
      const rest = chunk.subarray(start, end);
      const line = held.length > 0 ? Buffer.concat([...held, rest]) : rest;
      held = [];
      start = end + 1;
      if (end === feed) feed = chunk.indexOf(lineFeed, start);
      else carriage = chunk.indexOf(carriageReturn, start);
      onLine(line);
    }
    if (start < chunk.length) held.push(chunk.subarray(start));
  };
}
