import { fieldsOf } from '../../shell/values/records';

/** The levels of importance, from the lowest. */
export const chartNewsLevels = ['low', 'medium', 'high'] as const;

/** One level of importance. */
export type ChartNewsLevel = (typeof chartNewsLevels)[number];

/** Which news the chart shows, and where. */
export interface ChartNewsSettings {
  enabled: boolean;
  markers: boolean;
  banner: boolean;
  levels: readonly ChartNewsLevel[];
}

/** The level of an importance from 0 to 100. */
export const chartNewsLevel = (score = 0): ChartNewsLevel =>
  score >= 75 ? 'high' : score >= 45 ? 'medium' : 'low';

/** Whether the settings let any news onto the chart. */
export const showsNews = ({ enabled, levels, markers, banner }: ChartNewsSettings): boolean =>
  enabled && levels.length > 0 && (markers || banner);

/** The settings in whatever was stored. */
export function chartNewsSettings(value?: unknown): ChartNewsSettings {
  const { enabled, markers, banner, levels, minimum } = fieldsOf(value);
  if (Array.isArray(levels))
    return {
      enabled: enabled !== false,
      markers: markers !== false,
      banner: banner !== false,
      levels: chartNewsLevels.filter(level => levels.includes(level)),
    };
  // In the older form `enabled` meant the markers alone, and a least score stood for the levels.
  const lowest = chartNewsLevels.indexOf(chartNewsLevel(Number(minimum)));
  return {
    enabled: enabled !== false || banner !== false,
    markers: enabled !== false,
    banner: banner !== false,
    levels: chartNewsLevels.slice(lowest),
  };
}
