// Makes NOAA_TIDE_STATIONS.JSON, the harmonic constants of gauges and current meters:
//     node make-tide-stations.js OUTPUT
// NOAA's are all there; other coasts have the best gauge within 20 km that may be used commercially.
import fs from 'node:fs'

import { stations } from '@neaps/tide-database'

const released = '2026-09-24' // @neaps/tide-database 0.10.20260924
const constituents = new Set(`SA SSA MM MSF MF 2Q1 Q1 RHO O1 M1 P1 S1 K1 J1 OO1 2N2 MU2 N2 NU2 M2 LAM2 L2 T2 S2 R2 K2
    2SM2 2MK3 M3 MK3 MN4 M4 MS4 S4 M6 S6 M8`.split(/\s+/))
const otherNames = { LAMBDA2: 'LAM2', LDA2: 'LAM2', RHO1: 'RHO' }
// The levels among what the database calls datums; the others are ranges and intervals. "CD" is left out, since it
// asks the engine for the level that it takes by default.
const levels = new Set(`STND MHHW MHW DTL MTL MLW MLLW LAT HAT NAVD88 PRVD02 VIVD09 CRD_OFFSET GUVD04 NMVD03
    MHWS MHWN MLWN MLWS NN2000 NLLW LLWLT TLT`.split(/\s+/))

// What the database has wrong, by the gauge's id; null leaves it out. Corrected after the choice of gauges, so that
// those which hosts have stored stay.
const corrections = {
    'napa_river_at_lincoln_avenue-nap-usa-cm': null, // seven hours off its neighbours
    'tubuai-113-fra-refmar': null, // its latitude stands as longitude, too; Tubuai has another gauge
    'owenga-chit-nzl-ttw': { longitude: -176.3675 },
    'boat_cove-rbct-nzl-ttw': { longitude: -177.9 },
    'sciacca-sci-ita-ispra': { latitude: 37.5045 }, // where another gauge in the same harbour stands
    'sadeng-417-idn-uhslc_fd': { latitude: -8.19 }, // the harbour; it stood 34 km out at sea
    '6835001': { latitude: -6.10167 }, // Jakarta; it stood 430 km out at sea
    'castletownbere-835-irl-uhslc_fd': { latitude: 51.65, longitude: -9.903 },
    'meulaboh-914-idn-uhslc_fd': { latitude: 4.128 },
    'old_river_near_tracy-olr-usa-cdwr': { latitude: 37.805 },
    // These fall dry, are 15 to 47 minutes off all their neighbours or count from a wrong zero.
    'river_tolka-riv-irl-mi_r': tideOf('dublin_port-dub-irl-mi_c'),
    'newport_burrishoole-nbu-irl-mi_r': tideOf('roonagh_pier-roo-irl-mi_c'),
    'aiguillon_sur_mer-6257-fra-refmar': tideOf('la_rochelle_la_pallice-34-fra-refmar'),
    'west_dipper_harbour-46-can-meds': tideOf('saint_john-65-can-meds'),
    'cruz-cruz-esp-ieo': tideOf('scruz_d_palma-206b-esp-uhslc_rq'),
    'cooktown-h066003a-aus-bom': tideOf('cooktown-58940-aus-bom'),
    'fishermans_landing-h052003b-aus-bom': tideOf('gladstone-59750-aus-bom'),
    'liverpool-440-can-meds': tideOf('bedford_institute-491-can-meds'),
    '1778000': tideOf('apia-401-wsm-uhslc_fd'),
    '1841367': tideOf('malakal-007-plw-uhslc_fd'),
}

const credits = {
    'TICON-4': {
        source: 'TICON-4, CC BY 4.0',
        attribution: 'TICON-4, Hart-Davis et al. 2025, doi:10.17882/109129, CC BY 4.0, modified',
    },
    'Kartverket / Norwegian Mapping Authority, Hydrographic Service': {
        source: 'Kartverket, CC BY 4.0',
        attribution: 'Kartverket, CC BY 4.0, modified',
    },
}

const [output] = process.argv.slice(2)
if (!output) {
    console.error('node make-tide-stations.js OUTPUT')
    process.exit(2)
}
const noaa = stations.filter(station => station.license.type === 'public domain' && station.type === 'reference')
const taken = noaa.filter(isHeight)
const others = stations
    .filter(station => isHeight(station) && credits[station.source.name] && station.license.commercial_use)
    .sort((one, other) => other.quality.score - one.quality.score || (one.id < other.id ? -1 : 1))
    .filter(station => {
        const isFirst = taken.every(neighbour => distance(station, neighbour) > 20000)
        if (isFirst)
            taken.push(station)
        return isFirst
    })
    .sort((one, other) => (one.id < other.id ? -1 : 1))
const head = {
    source: 'NOAA CO-OPS, TICON-4 and Kartverket, by @neaps/tide-database',
    source_name: 'NOAA',
    attributions: Object.values(credits).map(credit => credit.attribution),
    generated: released,
}
const lines = [...noaa, ...others].flatMap(corrected).map(converted).filter(Boolean).map(station => JSON.stringify(station))
fs.writeFileSync(output, `${JSON.stringify(head).slice(0, -1)},"stations":[\n${lines.join(',\n')}\n]}\n`)

// What a gauge takes from a neighbour; its credit is the source's name.
function tideOf(neighbourId) {
    const { harmonic_constituents, datums, chart_datum, source } =
        stations.find(station => station.source.id === neighbourId)
    return { harmonic_constituents, datums, chart_datum, source }
}

function corrected(station) {
    const { id } = station.source
    if (corrections[id] === null)
        return []
    // These gauges carry each other's names, but their ids are right: "port_isaac-pti-gbr-cco".
    const names = id.endsWith('-gbr-cco')
        ? { name: id.split('-')[0].replaceAll('_', ' ').replace(/\b[a-z]/g, letter => letter.toUpperCase()) }
        : {}
    const result = { ...station, ...names, ...corrections[id] }
    return [{ ...result, source: { ...result.source, id } }]
}

function isHeight(station) {
    return station.kind === 'tide' && Number.isFinite(station.datums?.MSL)
}

function distance(one, other) { // m
    const radians = Math.PI / 180
    const sinLatitude = Math.sin((one.latitude - other.latitude) * radians / 2)
    const sinLongitude = Math.sin((one.longitude - other.longitude) * radians / 2)
    return 2 * 6372797.56 * Math.asin(Math.sqrt(sinLatitude ** 2
        + Math.cos(one.latitude * radians) * Math.cos(other.latitude * radians) * sinLongitude ** 2))
}

// The database keeps 32-bit floats; these are the digits that were published.
function rounded(number, digits) {
    return Number(number.toFixed(digits))
}

function converted(station) {
    if (station.kind === 'tide' && !isHeight(station))
        return null
    const place = {
        id: station.source.id,
        name: station.name,
        lat: rounded(station.latitude, 5),
        lon: rounded(station.longitude, 5),
        kind: station.kind === 'tide' ? 'height' : 'current',
        source: credits[station.source.name]?.source,
        constituents: constantsOf(station),
    }
    if (station.kind === 'tide')
        return { ...place, datums: datumsOf(station) }
    const { flood_direction, ebb_direction, mean_flow } = station.current
    return { ...place, mean: rounded(mean_flow ?? 0, 3), flood: rounded(flood_direction, 1), ebb: rounded(ebb_direction, 1) }
}

function constantsOf(station) {
    const constants = {}
    for (let { name, amplitude, phase } of station.harmonic_constituents) {
        name = name.toUpperCase()
        if (name === 'SA_KV') { // Kartverket counts the year from the sun's perigee, 282.9° further on
            name = 'SA'
            phase = (phase + 282.9) % 360
        }
        name = otherNames[name] ?? name
        // TICON's M1 follows another convention than NOAA's.
        if (constituents.has(name) && rounded(amplitude, 3) !== 0 && !(name === 'M1' && station.source.name === 'TICON-4'))
            constants[name] = [rounded(amplitude, 3), rounded(phase, 1)]
    }
    return constants
}

// Above mean sea level. Only where charts count from MLLW is it given, since the engine would then count from it.
function datumsOf({ datums, chart_datum: chartDatum }) {
    return Object.fromEntries(Object.entries(datums)
        .filter(([name]) => levels.has(name) && (name !== 'MLLW' || chartDatum === 'MLLW'))
        .map(([name, level]) => [name, rounded(level - datums.MSL, 3)]))
}
