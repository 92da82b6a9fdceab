/*
 * Turns a language code into a dictionary of the fixed words for printed plans. A constant table
 * holds one row for each key, and the texts of a row stand in the order of the language codes, so
 * a single index picks the same language in every row. pdfLabels looks up the code, falls back to
 * index 0 and puts that column into a new dictionary under the keys of the rows. The list of codes
 * and the table have to change together; a check at compile time stops a build in which a row has
 * too few texts.
 */
#include "Planning/PDFLabels.h"

#include <algorithm>

namespace {
// The position of a code here is the position of its text in each label: "de" is at index 2, and
// so is "Tauchgang" in the row "DIVE". A new code needs a text at the same place in every row.
// English has to stay first, because index 0 is what an unknown code gets.
constexpr std::string_view languages[] = {"en", "fr", "de", "es", "pt", "it",
                                          "nl", "pl", "ru", "ja", "zh", "ko"};

// One row of the table: a key and its text in each language. It is a plain aggregate of pointers
// to literals, so the whole table can be a constant that the compiler checks.
struct Label {
    // What the printing code looks the text up by. It is the same in all languages and isn't meant
    // to be printed; ": " is a key too, with " : " as its French text.
    const char* key;
    // The length follows the list of languages. A row with too many texts doesn't compile; one
    // with too few does, and its last entries are null, which isComplete finds.
    const char* texts[std::size(languages)];
};

// The texts are joined as they are, so the blanks at their ends count. Heads of columns are short because
// they have little room: in points "Depth" 46, "Duration" 42, "Runtime" 56, "PPO2" 27, "END_PRESSURE" 76,
// "TURN_PRESSURE" 56.
constexpr Label labels[] = {
    // Titles
    {"DIVE_SCHEDULES",
     {"Dive schedules", "Plans de plongée", "Tauchpläne", "Planes de inmersión", "Planos de mergulho",
      "Piani di immersione", "Duikplannen", "Plany nurkowania", "Планы погружений", "潜水計画", "潜水计划",
      "다이빙 계획"}},
    {"DIVE",
     {"Dive", "Plongée", "Tauchgang", "Inmersión", "Mergulho", "Immersione", "Duik", "Nurkowanie",
      "Погружение", "ダイビング", "潜水", "다이빙"}},
    {"SI_BEFORE",
     {"after ", "après ", "nach ", "tras ", "após ", "dopo ", "na ", "po ", "через ", "水面休息 ",
      "水面休息 ", "수면 휴식 "}},
    {"SI_AFTER",
     {" at the surface", " en surface", " an der Oberfläche", " en superficie", " na superfície",
      " in superficie", " aan de oppervlakte", " na powierzchni", " на поверхности", " 後", " 后", " 후"}},
    {"NORMAL",
     {"Normal", "Normal", "Normal", "Normal", "Normal", "Normale", "Normaal", "Normalny", "Обычный", "通常",
      "正常", "기본"}},
    {"ALL_DECO_GAS_LOST",
     {"All deco gas lost", "Gaz de déco perdus", "Alle Dekogase verloren", "Sin gases de deco",
      "Sem gases de deco", "Gas deco persi", "Alle decogas kwijt", "Utrata gazów deko", "Без декогазов",
      "減圧ガス全喪失", "减压气体全部丢失", "감압 기체 모두 상실"}},

    {"DIVE_NOT_COMPUTED",
     {"Dive not computed", "Plongée non calculée", "Tauchgang nicht berechnet", "Inmersión no calculada",
      "Mergulho não calculado", "Immersione non calcolata", "Duik niet berekend", "Nurkowania nie obliczono",
      "Погружение не рассчитано", "計算できないダイブ", "潜水无法计算", "계산되지 않은 다이빙"}},
    {": ", {": ", " : ", ": ", ": ", ": ", ": ", ": ", ": ", ": ", ": ", ": ", ": "}},

    // The schedule
    {"Depth",
     {"Depth", "Profondeur", "Tiefe", "Prof.", "Prof.", "Profondità", "Diepte", "Głębokość", "Глубина",
      "深度", "深度", "수심"}},
    {"Duration",
     {"Duration", "Durée", "Dauer", "Duración", "Duração", "Durata", "Duur", "Czas", "Время", "時間", "时长",
      "시간"}},
    {"Runtime",
     {"Runtime", "Temps total", "Laufzeit", "Tiempo total", "Tempo total", "Tempo totale", "Looptijd",
      "Czas łączny", "Общее время", "経過時間", "总时间", "경과 시간"}},
    {"Gas", {"Gas", "Gaz", "Gas", "Gas", "Gás", "Gas", "Gas", "Gaz", "Газ", "ガス", "气体", "기체"}},
    {"PPO2",
     {"PPO2", "PPO2", "PPO2", "PPO2", "PPO2", "PPO2", "PPO2", "PPO2", "PPO2", "PPO2", "PPO2", "PPO2"}},

    // Gases and cylinders
    {"AIR",
     {"Air", "Air", "Luft", "Aire", "Ar", "Aria", "Lucht", "Powietrze", "Воздух", "空気", "空气", "공기"}},
    {"OXYGEN",
     {"Oxygen", "Oxygène", "Sauerstoff", "Oxígeno", "Oxigênio", "Ossigeno", "Zuurstof", "Tlen", "Кислород",
      "酸素", "氧气", "산소"}},
    {"GAS_REQUIREMENT",
     {"Gas requirement", "Gaz nécessaire", "Gasbedarf", "Gas necesario", "Gás necessário", "Gas necessario",
      "Benodigd gas", "Zapotrzebowanie na gaz", "Потребность в газе", "必要ガス量", "所需气量",
      "필요 기체량"}},
    {"Volume",
     {"Volume", "Volume", "Volumen", "Volumen", "Volume", "Volume", "Volume", "Objętość", "Объём", "体積",
      "体积", "부피"}},
    {"Weight",
     {"Weight", "Poids", "Gewicht", "Peso", "Peso", "Peso", "Gewicht", "Masa", "Масса", "重量", "重量",
      "무게"}},
    {"CYLINDER",
     {"Cylinder", "Bouteille", "Flasche", "Botella", "Cilindro", "Bombola", "Fles", "Butla", "Баллон",
      "シリンダー", "气瓶", "실린더"}},
    {"END_PRESSURE",
     {"End", "Fin", "Ende", "Final", "Final", "Fine", "Einde", "Koniec", "Конец", "終了", "结束", "종료"}},
    {"TURN_PRESSURE",
     {"Turn", "Demi-tour", "Umkehr", "Retorno", "Retorno", "Ritorno", "Omkeren", "Powrót", "Разворот",
      "ターン", "返程", "회항"}},
    {"ROCK_BOTTOM",
     {"Rock bottom", "Réserve de sécurité (rock bottom)", "Rock Bottom", "Gas mínimo", "Gás mínimo",
      "Gas minimo", "Minimumgas", "Minimum gazu", "Минимум газа", "最低ガス量", "最低气量", "최소 기체량"}},

    // Words that a variant, a gas or a cylinder may be named by
    {"PREVIOUS_DIVES",
     {"Consecutive dives", "Plongées successives", "Wiederholungstauchgänge", "Inmersiones sucesivas",
      "Mergulhos sucessivos", "Immersioni ripetitive", "Herhalingsduiken", "Nurkowania powtórzeniowe",
      "Повторные погружения", "反復潜水", "重复潜水", "반복 다이빙"}},
    {"BAILOUT_GAS",
     {"Bailout", "Bailout", "Bailout", "Bailout", "Bailout", "Bailout", "Bailout", "Bailout", "Бейлаут",
      "ベイルアウト", "应急气体", "베일아웃"}},
    {"DILUENT_GAS",
     {"Diluent", "Diluant", "Diluent", "Diluyente", "Diluente", "Diluente", "Diluent", "Diluent", "Дилуент",
      "ディリュエント", "稀释气体", "딜루언트"}},
    {"ONE_GAS_AVAILABLE",
     {"Selected gas blend", "Mélange sélectionné", "Gewähltes Gasgemisch", "Mezcla seleccionada",
      "Mistura selecionada", "Miscela selezionata", "Gekozen gasmengsel", "Wybrana mieszanina",
      "Выбранная смесь", "選択したガス", "所选混合气", "선택한 기체"}},
    {"MANY_GAS_AVAILABLE",
     {"Selected gas blends", "Mélanges sélectionnés", "Gewählte Gasgemische", "Mezclas seleccionadas",
      "Misturas selecionadas", "Miscele selezionate", "Gekozen gasmengsels", "Wybrane mieszaniny",
      "Выбранные смеси", "選択したガス", "所选混合气", "선택한 기체"}},
    {"ALTITUDE",
     {"Altitude", "Altitude", "Höhe", "Altitud", "Altitude", "Altitudine", "Hoogte", "Wysokość", "Высота",
      "標高", "海拔", "고도"}},
    {"SALT_WATER_1030",
     {"Salt water", "Eau salée", "Salzwasser", "Agua salada", "Água salgada", "Acqua salata", "Zout water",
      "Woda słona", "Солёная вода", "海水", "海水", "해수"}},
    {"SALT_WATER",
     {"Salt water (EN13319)", "Eau salée (EN13319)", "Salzwasser (EN13319)", "Agua salada (EN13319)",
      "Água salgada (EN13319)", "Acqua salata (EN13319)", "Zout water (EN13319)", "Woda słona (EN13319)",
      "Солёная вода (EN13319)", "海水（EN13319）", "海水（EN13319）", "해수 (EN13319)"}},
    {"FRESH_WATER",
     {"Fresh water", "Eau douce", "Süßwasser", "Agua dulce", "Água doce", "Acqua dolce", "Zoet water",
      "Woda słodka", "Пресная вода", "淡水", "淡水", "담수"}},
    {"CONDITIONS",
     {"Conditions", "Conditions", "Bedingungen", "Condiciones", "Condições", "Condizioni", "Omstandigheden",
      "Warunki", "Условия", "条件", "条件", "조건"}},
    {"CONSERVATISM",
     {"Conservatism", "Conservatisme", "Konservatismus", "Conservadurismo", "Conservadorismo",
      "Conservativismo", "Conservatisme", "Konserwatyzm", "Консерватизм", "保守性", "保守度", "보수성"}},
    {"DECO_MODEL",
     {"Decompression model: ", "Modèle de décompression : ", "Dekompressionsmodell: ",
      "Modelo de descompresión: ", "Modelo de descompressão: ", "Modello decompressivo: ",
      "Decompressiemodel: ", "Model dekompresji: ", "Модель декомпрессии: ", "減圧モデル: ", "减压模型: ",
      "감압 모델: "}},
    {"descend_rate",
     {"Descend: ", "Descente : ", "Abstieg: ", "Descenso: ", "Descida: ", "Discesa: ", "Afdalen: ",
      "Zanurzanie: ", "Спуск: ", "潜降: ", "下潜: ", "하강: "}},
    {"ascend_rate",
     {"Ascend: ", "Remontée : ", "Aufstieg: ", "Ascenso: ", "Subida: ", "Risalita: ", "Opstijgen: ",
      "Wynurzanie: ", "Всплытие: ", "浮上: ", "上升: ", "상승: "}},
    {"ascend_rate_deco",
     {"between stops: ", "entre les paliers : ", "zwischen den Stopps: ", "entre paradas: ",
      "entre paradas: ", "tra le tappe: ", "tussen de stops: ", "między przystankami: ",
      "между остановками: ", "停止間: ", "停留站之间: ", "정지 사이: "}},
    {"ascend_rate_surface",
     {"to surface: ", "vers la surface : ", "zur Oberfläche: ", "a la superficie: ", "até a superfície: ",
      "alla superficie: ", "naar de oppervlakte: ", "do powierzchni: ", "к поверхности: ", "水面まで: ",
      "至水面: ", "수면까지: "}},
    {"END_OF_DIVE",
     {"end of dive", "fin de plongée", "Ende des Tauchgangs", "fin de la inmersión", "fim do mergulho",
      "fine dell'immersione", "einde van de duik", "koniec nurkowania", "конец погружения", "潜水終了",
      "潜水结束", "다이빙 종료"}},
};

// Entries that an initializer leaves out are null, so a row with eleven texts has a null at index
// 11 and fails here. This finds a missing text, not a misplaced one: if one in the middle is
// forgotten, the later ones move up a language and the null still appears at the end, under "ko".
constexpr bool isComplete(const Label& label) {
    return std::ranges::none_of(label.texts, [](const char* text) { return text == nullptr; });
}
// Because this runs during compilation, pdfLabels can use any text of the table without a check
// for null.
static_assert(std::ranges::all_of(labels, isComplete));
} // namespace

// The code must match exactly, in lower case and without a region: "fr" gives French, but "FR" and
// "fr_CH" give English, as do an empty code and null. Each call builds a dictionary of its own, so
// a caller may change the one it gets.
NN<BaseDictionary> pdfLabels(const PN<BaseString>& languageCode) {
    // Compares whole codes by their characters. The result is a pointer into the array, or its end
    // if the code isn't there.
    const auto* const found = std::ranges::find(languages, TextView(languageCode));
    // The distance from the start is the index of the language, 8 for "ru". An unknown code would
    // give 12, one past the last text of a row, so it has to become 0 before it is used as an
    // index.
    const auto language = found == std::end(languages) ? 0 : found - languages;
    // Sized for the rows of the table. Korean adds one entry more, which the dictionary takes as
    // well.
    auto dictionary = makeObject<BaseDictionary>(static_cast<uint32_t>(std::size(labels)));
    // The text comes first and the key second. Mixed up, the two would still be strings, but
    // lookups by key would find nothing.
    for (const Label& label : labels)
        dictionary->setObjectForKey(label.texts[language], BaseString::stringWithBytes(label.key));
    // Tests the language that was chosen, not the code that was passed, so null needs no case of
    // its own here. For the other languages "CCR" has no entry, and whoever looks it up must be
    // ready for null and use the abbreviation itself.
    if (languages[language] == "ko") // the other languages say CCR too
        dictionary->setObjectForKey("폐쇄식 리브리더", "CCR");
    return dictionary;
}
