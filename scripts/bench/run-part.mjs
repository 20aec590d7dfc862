// Started by bench.mjs with a part's file and a folder to work in; answers with the part's rows.
const [file, folder] = process.argv.slice(2)
process.on('disconnect', () => process.exit(1))

const { measure } = await import(`./${file}`)
process.send(await measure(folder), () => process.exit())
