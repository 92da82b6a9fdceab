// Makes TIMEZONES.DB, which tells the time zone of any place: node make-time-zones.js OUTPUT
// It takes the borders from geo-tz (OpenStreetMap), joins and simplifies them with mapshaper, and notes for each
// cell of one degree which zones it lies in. Needs Debian's sqlite3.
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import os from 'node:os'
import path from 'node:path'

const require = createRequire(import.meta.url)
const Pbf = require('pbf')
const geobuf = require('geobuf')

const released = Date.parse('2026-10-12T01:51:32Z') / 1000 // geo-tz 8.1.10
const unitsPerDegree = 32768
const treeEdge = { longitude: 179.9999, latitude: 89.9999 }

const [output] = process.argv.slice(2)
if (!output) {
    console.error('node make-time-zones.js OUTPUT')
    process.exit(2)
}
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'time-zones-'))
try {
    writePieces(path.join(folder, 'pieces.ndjson'))
    joinPieces(path.join(folder, 'pieces.ndjson'), path.join(folder, 'zones.geojson'))
    const zones = readZones(path.join(folder, 'zones.geojson'))
    writeDatabase(zones, cellsOf(zones), path.join(folder, 'zones.db'))
    fs.copyFileSync(path.join(folder, 'zones.db'), output)
} finally {
    fs.rmSync(folder, { recursive: true })
}

// geo-tz keeps its zones in a tree of quarters. A leaf lists the zones that fill it, or says where its pieces lie.
function writePieces(file) {
    const data = path.join(path.dirname(require.resolve('geo-tz')), '../data')
    const { timezones, lookup } = JSON.parse(fs.readFileSync(path.join(data, 'timezones.geojson.index.json')))
    const shapes = fs.readFileSync(path.join(data, 'timezones.geojson.geo.dat'))
    const lines = []
    const addPiece = (tzid, geometry) => {
        if (!tzid.startsWith('Etc/'))
            lines.push(JSON.stringify({ type: 'Feature', properties: { tzid }, geometry }))
    }
    const visit = (node, west, south, east, north) => {
        if (!node)
            return // open sea
        if (Array.isArray(node)) {
            const ring = [[west, south], [east, south], [east, north], [west, north], [west, south]]
            for (const index of node)
                addPiece(timezones[index], { type: 'Polygon', coordinates: [ring] })
        } else if (node.len) {
            const piece = new Pbf(shapes.subarray(node.pos, node.pos + node.len))
            for (const { properties, geometry } of geobuf.decode(piece).features)
                addPiece(properties.tzid, geometry)
        } else {
            const x = (west + east) / 2, y = (south + north) / 2
            visit(node.a, x, y, east, north)
            visit(node.b, west, y, x, north)
            visit(node.c, west, south, x, y)
            visit(node.d, x, south, east, y)
        }
    }
    visit(lookup, -treeEdge.longitude, -treeEdge.latitude, treeEdge.longitude, treeEdge.latitude)
    fs.writeFileSync(file, lines.join('\n'))
}

// Neighbours keep one common border, moved by 150 m at most.
function joinPieces(pieces, zones) {
    execFileSync(process.execPath, [
        '--max-old-space-size=4096', path.join(path.dirname(require.resolve('mapshaper')), 'bin/mapshaper'),
        '-i', pieces, 'snap', 'snap-interval=0.000003',
        '-dissolve', 'tzid', 'allow-overlaps', '-simplify', 'dp', 'interval=150', 'keep-shapes',
        '-o', zones, 'precision=0.000001',
    ], { stdio: ['ignore', 'inherit', 'inherit'] })
}

// [{code, rings}] by name; a ring is a list of points in units, without its first point at the end.
function readZones(file) {
    const toUnits = (degrees, edge, limit) =>
        Math.round((Math.abs(degrees) > edge - 0.00001 ? Math.sign(degrees) * limit : degrees) * unitsPerDegree)
    const toRing = points => {
        const ring = []
        for (const [longitude, latitude] of points) {
            const point = [toUnits(longitude, treeEdge.longitude, 180), toUnits(latitude, treeEdge.latitude, 90)]
            const last = ring.at(-1)
            if (!last || last[0] !== point[0] || last[1] !== point[1])
                ring.push(point)
        }
        if (ring.length > 1 && ring[0][0] === ring.at(-1)[0] && ring[0][1] === ring.at(-1)[1])
            ring.pop()
        return ring
    }
    return JSON.parse(fs.readFileSync(file)).features
        .map(({ properties, geometry }) => ({
            code: properties.tzid,
            rings: (geometry.type === 'Polygon' ? [geometry.coordinates] : geometry.coordinates)
                .flat().map(toRing).filter(ring => ring.length >= 3),
        }))
        .sort((one, other) => (one.code < other.code ? -1 : 1))
}

// For each cell the numbers of its zones, from 1: {complete} when one zone fills it, else {partial: [...]}.
// Where zones overlap, as in disputed land, the first by name counts.
function cellsOf(zones) {
    const found = new Map() // cell → [[zone, whether it fills the cell]]
    zones.forEach(({ rings }, index) => {
        const touched = touchedCells(rings)
        for (const cell of touched)
            add(cell, index + 1, false)
        for (const cell of cellsWithMiddleInside(rings))
            if (!touched.has(cell))
                add(cell, index + 1, true)
    })
    return [...found].sort(([one], [other]) => one - other).map(([cell, entries]) => {
        const filled = entries.findIndex(([, fills]) => fills)
        return filled === 0
            ? { cell, complete: entries[0][0] }
            : { cell, partial: entries.slice(0, filled < 0 ? undefined : filled + 1).map(([zone]) => zone) }
    })

    function add(cell, zone, fills) {
        if (!found.has(cell))
            found.set(cell, [])
        found.get(cell).push([zone, fills])
    }
}

function cellAt(column, row) {
    return (row + 90) * 360 + ((column + 540) % 360)
}

// The cells that a border runs through or along.
function touchedCells(rings) {
    const cells = new Set()
    const slack = 0.001 // of a unit, against rounding where a border crosses a row's edge
    for (const ring of rings)
        ring.forEach(([x1, y1], index) => {
            const [x2, y2] = ring[(index + 1) % ring.length]
            const low = Math.min(y1, y2), high = Math.max(y1, y2)
            for (let row = Math.ceil(low / unitsPerDegree) - 1; row <= Math.floor(high / unitsPerDegree); row++) {
                const from = Math.max(low, row * unitsPerDegree), to = Math.min(high, (row + 1) * unitsPerDegree)
                const xs = low === high ? [x1, x2]
                    : [from, to].map(y => x1 + (x2 - x1) * (y - y1) / (y2 - y1))
                const first = Math.ceil((Math.min(...xs) - slack) / unitsPerDegree) - 1
                const last = Math.floor((Math.max(...xs) + slack) / unitsPerDegree)
                for (let column = Math.max(first, -180); column <= Math.min(last, 179); column++)
                    if (row >= -90 && row <= 90)
                        cells.add(cellAt(column, row))
            }
        })
    return cells
}

function cellsWithMiddleInside(rings) {
    const cells = []
    for (let row = -90; row < 90; row++) {
        const y = (row + 0.5) * unitsPerDegree
        const crossings = []
        for (const ring of rings)
            ring.forEach(([x1, y1], index) => {
                const [x2, y2] = ring[(index + 1) % ring.length]
                if ((y1 <= y) !== (y2 <= y))
                    crossings.push(x1 + (x2 - x1) * (y - y1) / (y2 - y1))
            })
        crossings.sort((one, other) => one - other)
        for (let index = 0; index + 1 < crossings.length; index += 2)
            for (let column = Math.ceil(crossings[index] / unitsPerDegree - 0.5);
                (column + 0.5) * unitsPerDegree < crossings[index + 1]; column++)
                cells.push(cellAt(column, row))
    }
    return cells
}

// A border: for each ring the number of points and then the way from each point to the next, beginning at 0, 0.
// Numbers take 7 bits a byte, lowest first; signed ones carry their sign in the lowest bit.
function packed(rings) {
    const bytes = []
    const put = number => {
        for (; number > 127; number = Math.floor(number / 128))
            bytes.push((number % 128) | 128)
        bytes.push(number)
    }
    const putSigned = number => put(2 * Math.abs(number) + (number < 0 ? 1 : 0))
    for (const ring of rings) {
        put(ring.length)
        let x = 0, y = 0
        for (const point of ring) {
            putSigned(point[0] - x)
            putSigned(point[1] - y);
            [x, y] = point
        }
    }
    return Buffer.from(bytes)
}

function writeDatabase(zones, cells, file) {
    const sql = [
        'PRAGMA page_size=4096;',
        'BEGIN;',
        'CREATE TABLE bake (timestamp REAL, encfactor REAL);',
        'CREATE TABLE Boundaries (id INTEGER PRIMARY KEY, code TEXT, boundary BLOB);',
        'CREATE TABLE CompletelyIn (geoindex INTEGER PRIMARY KEY, boundary_idx INTEGER);',
        'CREATE TABLE PartiallyIn (geoindex INTEGER, boundary_idx INTEGER);',
        `INSERT INTO bake VALUES (${released}, ${unitsPerDegree});`,
    ]
    zones.forEach(({ code, rings }, index) =>
        sql.push(`INSERT INTO Boundaries VALUES (${index + 1}, '${code}', X'${packed(rings).toString('hex')}');`))
    for (const { cell, complete, partial } of cells)
        if (complete)
            sql.push(`INSERT INTO CompletelyIn VALUES (${cell}, ${complete});`)
        else
            for (const zone of partial)
                sql.push(`INSERT INTO PartiallyIn VALUES (${cell}, ${zone});`)
    sql.push('CREATE INDEX PartiallyInCells ON PartiallyIn (geoindex);', 'COMMIT;', 'VACUUM;')
    execFileSync('sqlite3', ['-batch', '-bail', file], { input: sql.join('\n'), stdio: ['pipe', 'inherit', 'inherit'] })
}
