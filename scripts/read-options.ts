import { type ParseArgsConfig, parseArgs } from 'node:util';

/** What a program was started with. `--help` prints its usage and ends it; so does an option that it doesn't know. */
export function readOptions<Options extends NonNullable<ParseArgsConfig['options']>>(
  options: Options,
  usage: string,
) {
  if (process.argv.includes('--help')) {
    console.log(usage);
    process.exit(0);
  }
  try {
    return parseArgs({ options }).values;
  } catch (error) {
    return refuseOption((error as Error).message, usage);
  }
}

/** Ends the program with what is wrong about an option, and how it is meant. */
export function refuseOption(message: string, usage: string): never {
  console.error(`${message}\n\n${usage}`);
  process.exit(1);
}
