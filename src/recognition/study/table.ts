/** Numbers in the order of their kind's columns. */
export type PackedRow = readonly number[];

type By<Value> = Readonly<Record<string, Value | undefined>>;

/** What was measured in one window of one period. */
export interface SessionBlock {
  breakout?: PackedRow;
  depth?: By<PackedRow>;
  fibonacci?: By<PackedRow>;
  pullback?: By<PackedRow>;
  /** By family, variant, moment and horizon. */
  outcomes?: By<By<By<By<PackedRow>>>>;
}

/** The measured side of the study. */
export interface StudyTable {
  meta: {
    source: string;
    minuteBars: number;
    /** Before this instant the table is a thing of the future, and has nothing to say. */
    availableFrom?: string;
    firstBar?: string;
    lastBar?: string;
  };
  /** By period, then by window. */
  data: By<By<SessionBlock>>;
}

const window = (id: string, label: string, startMinute: number, endMinute: number) => ({
  id,
  label,
  startMinute,
  endMinute,
});

/** The windows in minutes of the New York day; an end of 0 is the midnight that ends it. */
export const studyWindows = [
  window('asia-a', 'Asie A', 1080, 0),
  window('asia-b', 'Asie B', 0, 180),
  window('europe', 'Europe', 180, 420),
  window('pre-ny', 'Pré-NY', 420, 570),
  window('open-ny', 'Open NY', 570, 600),
  window('ny-am', 'NY matin', 600, 720),
  window('ny-pm', 'NY PM', 720, 900),
  window('power-hour', 'Power Hour', 900, 950),
  window('moc', 'MOC', 950, 960),
  window('after-cash', 'Après cash', 960, 1020),
];

/** The study's table. It ships without measures. */
export const NQ_STUDY = {
  schemaVersion: 1,
  meta: { source: 'Données importées', minuteBars: 0 },
  periods: [
    { id: 'full', label: '2008–2026', firstYear: 2008, lastYear: 2026, partialYears: [2008, 2026] },
    { id: 'recent', label: '2024–2026', firstYear: 2024, lastYear: 2026, partialYears: [2026] },
  ],
  sessions: [{ id: 'all', label: 'Toutes' }, ...studyWindows],
  horizons: [5, 15, 30, 60],
  columns: {
    breakout: [
      'n',
      'reentries',
      'sameBar',
      'delayed',
      'held',
      'unresolved',
      'medianPts',
      'p90Pts',
      'medianAtr',
      'p90Atr',
      'closedBeyond',
      'closedBeyondReentries',
      'holdsOneClose',
      'holdsTwoCloses',
    ],
    depth: ['n', 'reentries', 'closedBeyond', 'closedBeyondReentries'],
    fibonacci: ['n', 'rejections', 'breaks', 'other', 'long', 'short'],
    pullback: ['n', 'confirmed', 'unconfirmed', 'control'],
    outcome: [
      'n',
      'valid',
      'tp',
      'sl',
      'ambiguous',
      'neither',
      'medianMfeAtr',
      'medianMaeAtr',
      'meanCloseAtr',
      'medianCloseAtr',
      'grossLowR',
      'grossHighR',
    ],
    coverage: [
      'year',
      'minuteBars',
      'adjacentMinuteBars',
      'outsideStudyHours',
      'positiveVolumeBars',
      'fiveMinuteBars',
    ],
  },
  methods: {},
  coverage: [],
  data: { full: {}, recent: {} },
} as const;

/** A packed row with the names of its columns. */
export function unpack<Name extends string>(
  names: readonly Name[],
  row: PackedRow = [],
): Record<Name, number> {
  return Object.fromEntries(names.map((name, index) => [name, row[index]])) as Record<Name, number>;
}
